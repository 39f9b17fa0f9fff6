// A bank back ("Solvane"): images pass through a few slots of memory, and a disk holds the calibration
// records and the pictures that were taken without a computer. Its pages are in bank_back_pages.cpp, its disk
// in bank_back_disk.cpp.
#pragma once

#include <map>

#include "simulators/back/bank_records.h"
#include "simulators/back/paged_back.h"

class CSimulatedBankBack : public CSimulatedPagedBack {
public:
    explicit CSimulatedBankBack(const BackSetup& setup = {});

    // As on the back's own display.
    void SetIso(std::uint32_t iso);
    std::uint32_t GetIso();
    // The next shot reports these of the four error bits.
    void FailNextShot(std::uint32_t errorBits);
    // The host is too slow: each image is whole in memory before it has been read, and the back says so.
    void SetHoldsImages(bool holds);
    int CountHeldImages() const;

    // --- The disk ---

    // The numbers of its images, in the order of their slots. Each shot of a series has one.
    std::vector<std::uint32_t> GetStoredIds() const;
    // Reading the image's samples ends with a medium error.
    void DamageStoredImage(std::uint32_t id);
    // A read that includes the image's header slot never ends.
    void SilenceHeaderSlot(std::uint32_t id);
    // The sector where that slot begins.
    std::uint32_t GetHeaderSector(std::uint32_t id) const;
    // The same for its samples.
    std::uint32_t GetImageSector(std::uint32_t id) const;

protected:
    std::array<std::uint8_t, 96> GetInquiry() const override;
    void OnPowerUp() override;
    void OnShutterPressed() override;
    AdcCodes GetAdcCodes() override;
    void RunDiagnostic(std::uint8_t test) override;
    void AnswerOther(Exchange& exchange) override;
    void ReadMemory(Exchange& exchange, std::uint8_t kind, std::uint32_t address,
                    std::span<std::uint8_t> data) override;
    void RefreshPage(std::uint8_t code, Bytes& page) override;
    void OnPageWritten(std::uint8_t code, Bytes& page) override;

private:
    enum BankPageCode : std::uint8_t {
        kMemoryPage = 0x22,
        kLiveVideoPage = 0x26,
        kDiskPage = 0x27,
        kScreenPage = 0x28,
        kSelectionPage = 0x2B,
        kDisplayPage = 0x2C,
        kRelayPage = 0x2D,
    };
    static constexpr std::size_t kBlockSize = 2048;
    static constexpr std::uint32_t kSectorSize = 512;
    static constexpr std::uint32_t kDiskSectors = 0x4A85300;

    struct HeldImage {
        ImageFacts facts;
        Shot shot;
        bool isFromHost = false;
    };
    struct DiskItem {
        ImageFacts facts;
        bool isDeleted = false;
        bool isDamaged = false;
        bool isSilent = false;
    };
    // What the service has written to the memory or the disk, by the number of the 512 bytes. The rest is 0.
    using Blocks = std::map<std::uint32_t, Bytes>;
    struct LiveWindow {
        int top, left, lines, width;
        // That many lines together are sent from each step.
        int group, step;
    };

    void AddPages();
    void AddEepromPage();
    void UseStoredAdcCodes();
    void RefreshMemoryPage(Bytes& page) const;
    void RefreshBodyPage(Bytes& page);
    void TakeBodyPage(Bytes& page);
    void TakeMemoryPage(const Bytes& page);
    void TakeLiveVideoPage(Bytes& page);
    void ShowBodyOnDisplay();

    void WriteMemory(std::uint8_t kind, std::uint32_t address, std::span<const std::uint8_t> data);
    void TellBody(const std::string& line);
    void Arm(Exchange& exchange);
    ImageFacts DescribeShot(ImageFacts::Kind kind, int index, std::uint32_t milliseconds);
    void Hold(HeldImage image);
    std::uint32_t GetSelectedId();
    std::optional<HeldImage>& GetSelectedSlot();
    void ReadHeldImage(std::uint8_t kind, std::span<std::uint8_t> data);
    void ContinueTransfer(std::span<std::uint8_t> data);
    LiveWindow GetLiveWindow();
    CDataStream MakeLiveFrame();

    void FillDisk(const std::vector<StoredPicture>& pictures);
    void RefreshFatPage(Bytes& page) const;
    std::size_t FindItem(std::uint32_t id) const;
    CDataStream MakeFat() const;
    void ReadHeaderSlots(Exchange& exchange, std::size_t slot, std::span<std::uint8_t> data);
    bool IsOverwritten(std::size_t slot) const;
    static void WriteBlocks(Blocks& blocks, std::uint32_t first, std::span<const std::uint8_t> data);
    static void ReadBlocks(const Blocks& blocks, std::uint32_t first, std::span<std::uint8_t> data);
    CDataStream OpenRecord(bool isDark);
    void ListWrittenRecord(bool isDark);
    CDataStream OpenSelectedItem();
    Shot RecallShot(const ImageFacts& facts);
    void Delete(std::span<const std::uint8_t> records);

    std::array<std::optional<HeldImage>, 4> m_slots;
    std::vector<DiskItem> m_disk;
    Blocks m_memory;
    Blocks m_sectors;
    // The gain and the dark record; empty while they are the factory's.
    std::array<Bytes, 2> m_writtenRecords;
    Bytes m_bodyReply;
    std::optional<CDataStream> m_transfer;
    bool m_transferFails = false;
    std::uint32_t m_lastId = 100;
    int m_shotIndex = 0;
    std::uint32_t m_nextErrorBits = 0;
    bool m_holdsImages = false;
    bool m_isLive = false;
    // Empty after the frame has been announced.
    std::optional<std::uint64_t> m_liveFrameAt;
};
