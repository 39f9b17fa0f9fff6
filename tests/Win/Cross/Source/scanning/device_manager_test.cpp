/*
 * Checks how the device manager builds its list from attached simulated scanners and from the
 * folders of earlier ones, and how the selected scanner follows when devices come and go. A search
 * is started with Rescan; single arrivals and removals are reported by address. The scanner object
 * takes its transport from the selected device, so several checks look at it and not at the list.
 */
#include "engine/devices/transport/hw_interface.h"
#include "tests/Win/Cross/Source/scanning/scan_fixture.h"

namespace {

using testing::ElementsAre;

class DeviceManagerTest : public ScanFixture {
protected:
    // One line for each device: address, name and model. A remembered device without a transport
    // has "-" for the address.
    std::vector<std::string> List() const {
        std::vector<std::string> lines;
        for (std::int32_t index = 0; index < m_manager->GetCount(); ++index) {
            const CDevice& device = *m_manager->GetDevice(index);
            lines.push_back((device.GetTransport() ? device.GetTransport()->GetDeviceID().GetText() : "-") +
                            " " + device.GetName() + ", " + device.GetModelName());
        }
        return lines;
    }
};

TEST_F(DeviceManagerTest, ListsFoundAndRememberedDevicesOnce) {
    // The slash, the backslash and the line break cannot stay in a folder name; each becomes "-",
    // which gives "..-a-b-".
    m_devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = "../a\\b\n"});
    m_devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII})
        .SetAddress(ScsiAddress{});
    // Has no SCSI address and appears as 9-0 in the list.
    m_devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = "WIRE"}).SetAddress(std::nullopt);
    // "S WIRE" belongs to an attached scanner and must not be listed again. The last two must not
    // show up at all.
    for (const char* name : {"S OLD", "S WIRE", "C SV00012345", "Other"})
        std::filesystem::create_directories(m_folder.Host("settings/Devices/") + name);

    m_manager->Rescan(false);
    EXPECT_THAT(List(), ElementsAre("0-0 RB30005678, Rolvenfax Birch III", "0-1 ..-a-b-, Rolvenfax T50",
                                    "9-0 WIRE, Rolvenfax T50", "- OLD, Rolvenfax"));
    EXPECT_TRUE(m_folder.Has("settings/Devices/S ..-a-b-"));
    EXPECT_EQ(CDeviceManagerPC::GetDeviceSystemName(*m_manager->GetDevice(0)).String(),
              "Tavrin RolvenFax III");

    const CDeviceID preferred(9, 0);
    // With a preferred address only that device is found. The others from the search before are
    // now listed from their folders, without a transport.
    m_manager->Rescan(false, &preferred);
    EXPECT_THAT(List(), ElementsAre("9-0 WIRE, Rolvenfax T50", "- ..-a-b-, Rolvenfax", "- OLD, Rolvenfax",
                                    "- RB30005678, Rolvenfax"));
}

TEST_F(DeviceManagerTest, ABusyOrSilentDeviceIsNamedAndTheOthersAreListed) {
    auto& busy = m_devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII});
    auto& silent = m_devices.Attach<CSimulatedScanner>();
    m_devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = "GOOD"});
    busy.Inject({.kind = Fault::Kind::Busy, .after = 2, .count = Fault::kForever});
    silent.Inject({.kind = Fault::Kind::Hang, .after = 1, .count = Fault::kForever});
    const std::uint64_t start = GetTickCount64();
    m_manager->Rescan(false);
    // Even a device that never answers must not hold up the search for longer than this.
    EXPECT_LT(GetTickCount64() - start, 15'000u);
    EXPECT_THAT(List(), ElementsAre("0-3 GOOD, Rolvenfax T50"));
    EXPECT_THAT(Messages(),
                testing::UnorderedElementsAre(
                    testing::AllOf(testing::HasSubstr("III"), testing::HasSubstr("busy")),
                    testing::AllOf(testing::HasSubstr("SCSI 0-"), testing::HasSubstr("not answer"))));
}

TEST_F(DeviceManagerTest, MoreThanFortyDevices) {
    for (int i = 0; i < 45; ++i)
        std::filesystem::create_directories(m_folder.Host("settings/Devices/S ") + std::to_string(i));
    m_manager->Rescan(false);
    // One more than the folders: no scanner is attached, and the list then has a virtual device,
    // as the next test shows.
    EXPECT_EQ(m_manager->GetCount(), 46);
}

TEST_F(DeviceManagerTest, AScannerComesAndGoes) {
    auto& device = m_devices.Attach<CSimulatedScanner>();
    device.Unplug();
    m_manager->Rescan(false);
    ASSERT_TRUE(m_manager->SelectFirstWithTransport());
    EXPECT_TRUE(m_manager->GetSelectedDevice()->IsVirtual());
    EXPECT_FALSE(m_scanner->IsConnected());

    device.Plug();
    EXPECT_TRUE(m_manager->DeviceArrived({0, 1}));
    // The virtual device and the scanner that has arrived.
    EXPECT_EQ(m_manager->GetCount(), 2);
    EXPECT_TRUE(m_scanner->IsConnected());
    EXPECT_EQ(m_scanner->GetFolder().GetFullPath(),
              m_folder.Program("settings\\Devices\\S RT50001234").String());
    // Nothing is attached at this address.
    EXPECT_FALSE(m_manager->DeviceArrived({0, 2}));
    m_manager->Rescan(false);
    EXPECT_TRUE(m_scanner->IsConnected()) << "a search keeps the selection";

    m_manager->DeviceRemoved({0, 1});
    EXPECT_EQ(m_scanner->GetTransport(), nullptr);
    EXPECT_TRUE(m_manager->TestAndClearListChanged());
    // The first call has cleared the mark.
    EXPECT_FALSE(m_manager->TestAndClearListChanged());
    // The scanner gets its transport back without a new search or selection.
    m_manager->DeviceReconnected({0, 1});
    EXPECT_NE(m_scanner->GetTransport(), nullptr);

    // The search deletes the transport that the scanner has.
    device.Unplug();
    m_manager->Rescan(false);
    EXPECT_EQ(m_scanner->GetTransport(), nullptr);
    EXPECT_EQ(m_manager->GetSelectedDevice(), nullptr);
}

TEST_F(DeviceManagerTest, ImportsTheDevicesOfAnOlderInstallation) {
    std::filesystem::create_directories(m_folder.Host("old/S 77"));
    // The older layout has the device folders directly in the root. After the import the same file
    // is found under Devices.
    m_folder.Write("old/S 77/White Calibration", "4\n");
    m_preferences->SetDeviceRootFolder(m_folder.Program("old\\"));
    // The end of a manager switches the import on for the next.
    m_manager.reset();
    m_manager = std::make_unique<CDeviceManagerPC>(m_scanner, nullptr, m_preferences.get());
    m_manager->Rescan(false);
    EXPECT_EQ(m_folder.Read("old/Devices/S 77/White Calibration"), "4\n");
    EXPECT_EQ(m_manager->GetDevice(0)->GetName(), "77");
}

}  // namespace
