// The records of the oldest backs.
#include <algorithm>

#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/old_info_block.h"

namespace {

constexpr std::size_t kReplySize = 126;

struct BlockCopy {
    std::size_t from;
    std::size_t to;
    std::size_t size;
};
// What goes unchanged from the reply into the information block.
constexpr BlockCopy kPlainCopies[] = {{50, 52, 8}, {78, 84, 2},  {88, 110, 2}, {94, 96, 2},   {97, 100, 1},
                                      {102, 0, 4}, {112, 90, 2}, {114, 88, 2}, {116, 102, 4}, {120, 112, 2}};

void FillInfoBlock(std::span<const std::uint8_t> reply, std::span<std::uint8_t> block) {
    const auto copy = [&](const BlockCopy& part) {
        std::copy_n(&reply[part.from], part.size, &block[part.to]);
    };
    std::ranges::for_each(kPlainCopies, copy);
    for (std::size_t i = 0; i < 16; ++i) {
        for (std::size_t j = 0; j < 3; ++j)
            copy({2 + 16 * j + i, kInfoTriples + 3 * i + j, 1});
    }
    for (std::size_t i = 0; i < 4; ++i) {
        copy({58 + 2 * i, kInfoChannels + 6 * i, 2});
        copy({66 + 2 * i, kInfoChannels + 6 * i + 2, 2});
        copy({74 + i, kInfoChannels + 6 * i + 4, 1});
    }
    WriteLittleEndian(block, kInfoBigValue, 4, ReadBigEndian(reply, 90, 4));
    block[kInfoLowBits] = reply[96] & 0x0F;
    block[kInfoVariant] = ReadLittleEndian(reply, 108, 2) != 0 ? kSensor6M : kSensorOld16M;
}

// Each of the four bytes holds one decimal digit as a number.
std::uint32_t ReadVersionDigits(std::span<const std::uint8_t> reply) {
    std::int32_t version = 0;
    for (const std::uint8_t digit : reply.subspan(116, 4))
        version = version * 10 + static_cast<std::int8_t>(digit);
    return static_cast<std::uint32_t>(version);
}

}  // namespace

BackResult CCameraBackProtocol::InitializeOldBack(std::uint32_t minimumFirmware) {
    m_Body.code = kBodyNone;
    m_Ident.alarm = false;
    BackResult result = SendNumberedCommand(kOldReset);
    if (result == BackResult::kOK) result = ReadIdentification();
    if (result != BackResult::kOK) {
        m_connected = false;
        m_missedIdentification = true;
        return result;
    }
    if (m_extraShotTime == 0 && HasFirmware(0, 5011)) m_extraShotTime = 200;
    if (m_Ident.firmware < minimumFirmware) {
        m_Info.version = 0;
        return BackResult::kNotSupported;
    }
    Wait(250);
    result = ReadBackInfo();
    return result == BackResult::kOK ? AcknowledgeRestart() : result;
}

BackResult CCameraBackProtocol::ReadOldIdentity(std::int32_t command, Identity& identity) {
    std::array<std::uint8_t, 3> reply{};
    const BackResult result = SendNumberedCommand(command, reply);
    identity = {reply[0], ReadBigEndian(reply, 1, 2)};
    return result;
}

BackResult CCameraBackProtocol::ReadOldIdentification() {
    Identity identity{};
    std::array<std::uint8_t, kReplySize> version{};
    std::array<std::uint8_t, 8> sizes{};
    BackResult result = ReadOldIdentity(kOldIdentity, identity);
    if (result == BackResult::kOK) result = SendNumberedCommand(kOldFirmwareVersion, version);
    if (result == BackResult::kOK) result = SendNumberedCommand(kOldIdentWord, sizes);
    if (result != BackResult::kOK) return result;
    m_Ident = {.valid = true,
               .serial = identity.serial,
               .hardware = identity.hardware,
               .firmware = ReadVersionDigits(version),
               .memorySize = ReadBigEndian(sizes, 0, 4) + ReadBigEndian(sizes, 4, 4),
               .alarm = m_Ident.alarm,
               .hasFeature = version[118] == 47 && version[119] == 11};
    return result;
}

BackResult CCameraBackProtocol::ReadOldInfo() {
    Identity identity{};
    std::array<std::uint8_t, kReplySize> version{};
    BackResult result = ReadOldIdentity(kOldInfoIdentity, identity);
    if (result == BackResult::kOK) result = SendNumberedCommand(kOldInfoVersion, version);
    if (result != BackResult::kOK) return result;
    m_Info.version = ReadVersionDigits(version);
    if (identity.hardware == 0 && identity.serial == 0) return BackResult::kUnavailable;
    m_Info.hardware = identity.hardware;
    m_Info.serial = identity.serial;

    std::array<bool, 2> filesPresent{};
    result = ReadOldInfoBlock(filesPresent);
    if (result == BackResult::kOK) result = ReadOldFileRecords(filesPresent);
    m_Info.valid = result == BackResult::kOK;
    return result;
}

BackResult CCameraBackProtocol::ReadOldInfoBlock(std::array<bool, 2>& filesPresent) {
    const bool isLong = !HasFirmware(6021);
    std::vector<std::uint8_t> whole(isLong ? 512 : kReplySize);
    const BackResult result = SendNumberedCommand(isLong ? kOldLongInfoBlock : kOldInfoBlock, whole);
    if (result != BackResult::kOK) return result;
    const auto reply = std::span(whole).subspan(isLong ? 64 : 0);
    if (ReadLittleEndian(reply, 82, 2) != m_Info.serial) return BackResult::kFailed;

    FillInfoBlock(reply, m_Info.block);
    filesPresent = {ReadLittleEndian(reply, 122, 2) != 0, ReadLittleEndian(reply, 124, 2) != 0};
    if (!isLong) {
        std::copy_n(&reply[80], 2, &m_Info.block[kInfoFlagWord]);
        return result;
    }
    for (std::uint16_t i = 0; i < 3; ++i) {
        std::array<std::uint16_t, 2> halves{
            static_cast<std::uint16_t>(ReadLittleEndian(whole, 200 + 8 * i, 2)),
            static_cast<std::uint16_t>(ReadLittleEndian(whole, 202 + 8 * i, 2))};
        if (HasFirmware(5013, 5026)) {
            if (const BackResult read = ReadMemoryWords(halves, 68 + 4 * i); read != BackResult::kOK)
                return read;
        }
        WriteLittleEndian(m_Info.block, kInfoMemoryValues + 4 * i, 4,
                          std::uint32_t{halves[0]} << 16 | halves[1]);
    }
    return result;
}

BackResult CCameraBackProtocol::ReadOldFileRecords(const std::array<bool, 2>& filesPresent) {
    for (const BackFile file : {BackFile::kGainMap, BackFile::kDefectList}) {
        const auto index = static_cast<std::size_t>(file);
        if (!filesPresent[index]) continue;
        BackFileHeader header{};
        if (const BackResult result = ReadBackFile(file, header, 0); result != BackResult::kOK) return result;
        if (HasTextAt(header, 0, GetFileTag(file))) m_Info.files[index] = ParseBackFileHeader(header);
    }
    // The curves follow the defect list, of which only the header is left when the gain map marks the
    // defects.
    const auto& [gainMap, defectList] = m_Info.files;
    const bool hasList = defectList.version != BackFileRecord::kNoFile;
    if (!hasList && !(filesPresent[1] && gainMap.marksDefects)) return BackResult::kOK;
    if (defectList.dataSize > kMaxBackFileSize) return BackResult::kOK;
    return ReadCurves(defectList.dataSize + kBackFileHeaderSize);
}

BackResult CCameraBackProtocol::ReadCurves(std::uint32_t position) {
    constexpr std::size_t headSize = 20;
    constexpr std::uint32_t largestSize = 16 << 20;
    std::vector<std::uint8_t> bytes(headSize + 2400);
    if (const BackResult result = ReadBackFile(BackFile::kDefectList, bytes, position);
        result != BackResult::kOK) {
        return result;
    }
    BackCurves& curves = m_Info.curves;
    std::copy_n(bytes.begin(), curves.tag.size(), curves.tag.begin());
    curves.dataSize = ReadBigEndian(bytes, 8, 4);
    curves.words = {static_cast<std::uint16_t>(ReadBigEndian(bytes, 12, 2)),
                    static_cast<std::uint16_t>(ReadBigEndian(bytes, 14, 2))};
    if (!HasTextAt(bytes, 0, "Curves") || curves.dataSize > largestSize) return BackResult::kOK;

    if (headSize + curves.dataSize > bytes.size()) {
        bytes.resize(headSize + curves.dataSize);
        const BackResult result =
            ReadBackFile(BackFile::kDefectList, std::span(bytes).subspan(headSize), position + headSize);
        if (result != BackResult::kOK) return result;
    }
    curves.values.resize(curves.dataSize / 2);
    for (std::size_t i = 0; i < curves.values.size(); ++i) {
        curves.values[i] = static_cast<std::uint16_t>(ReadBigEndian(bytes, headSize + 2 * i, 2));
    }
    return BackResult::kOK;
}
