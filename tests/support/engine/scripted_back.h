// A transport that answers with the bytes that a test gives it, and keeps what was sent.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/camera/protocol/byte_order.h"
#include "engine/devices/transport/hw_interface.h"

using Bytes = std::vector<std::uint8_t>;

class ScriptedBack : public CHWInterface {
public:
    struct Command {
        Cdb cdb;
        // What went to the back, at most 256 bytes of it.
        Bytes data;
        std::size_t length;
    };

    // By code, from the code byte on. A write replaces the page.
    std::map<std::uint8_t, Bytes> pages;
    // Of the numbered commands, by class and code: bytes 1 and 5 of the CDB.
    std::map<std::uint16_t, Bytes> replies;
    // Runs after the tables, and may change the data and the status.
    std::function<ScsiStatus(const Cdb&, std::span<std::uint8_t>)> onCommand;
    // The next command that completes is short by this.
    std::size_t missingBytes = 0;
    std::int32_t maxBlockSize = 0x10000;
    std::vector<Command> sent;

    ScriptedBack(std::string_view vendor, std::string_view product, std::string_view revision = "") {
        std::ranges::copy(vendor, &m_inquiry[8]);
        std::ranges::copy(product, &m_inquiry[16]);
        std::ranges::copy(revision, &m_inquiry[32]);
    }

    // Sets a little-endian field.
    void Put(std::uint8_t page, std::size_t offset, std::size_t size, std::uint32_t value) {
        Bytes& bytes = pages[page];
        bytes.resize(std::max(bytes.size(), offset + size));
        WriteLittleEndian(bytes, offset, size, value);
    }
    std::uint32_t Get(std::uint8_t page, std::size_t offset, std::size_t size) const {
        return ReadLittleEndian(pages.at(page), offset, size);
    }
    static std::uint16_t GetOldCode(const Cdb& cdb) { return cdb[0] <= kHwiWrite ? cdb[1] << 8 | cdb[5] : 0; }
    // By opcode, or by class and code.
    std::vector<Command> Find(std::uint16_t code) const {
        std::vector<Command> found;
        std::ranges::copy_if(sent, std::back_inserter(found), [&](const Command& command) {
            return command.cdb[0] == code || GetOldCode(command.cdb) == code;
        });
        return found;
    }

    // The user presses Stop while a command is under way.
    void GiveUp() { m_wasGivenUp = true; }

    std::int32_t GetMaxBlockSize() override { return maxBlockSize; }
    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override {
        const auto kept = data.first(IsDataOut(cdb[0]) ? std::min<std::size_t>(data.size(), 256) : 0);
        sent.push_back({cdb, {kept.begin(), kept.end()}, data.size()});
        Answer(cdb, data);
        m_lastStatus = onCommand ? onCommand(cdb, data) : ScsiStatus::Good;
        m_residue = std::min(std::exchange(missingBytes, 0), data.size());
        m_dataReady = true;
        return completion == Completion::Async ? ScsiStatus::Pending : m_lastStatus;
    }

private:
    void Answer(const Cdb& cdb, std::span<std::uint8_t> data) {
        if (cdb[0] == kHwiModeSelect) pages[data[8]].assign(data.begin() + 8, data.end());
        if (IsDataOut(cdb[0])) return;
        Bytes reply;
        if (cdb[0] == kHwiInquiry) {
            reply.assign(m_inquiry.begin(), m_inquiry.end());
        } else if (cdb[0] == kHwiModeSense) {
            reply = pages[cdb[2]];
            reply.insert(reply.begin(), {static_cast<std::uint8_t>(std::max<std::size_t>(reply.size(), 4)), 0,
                                         0, 0, 0, 0, 0, 0});
        } else if (replies.contains(GetOldCode(cdb))) {
            reply = replies[GetOldCode(cdb)];
        }
        // Image data is left to onCommand.
        if (reply.empty() && data.size() > 4096) return;
        reply.resize(data.size());
        std::ranges::copy(reply, data.begin());
    }

    InquiryData m_inquiry{};
};

// An idle bank back with the smaller sensor, three memory slots and the serial number 12345.
class ScriptedBankBack : public ScriptedBack {
public:
    static constexpr std::uint32_t kPictureSize = 4138 * 4080 * 2;

    ScriptedBankBack() : ScriptedBack("Tavrin", "Solvane", "0170") {
        Put(0x20, 6, 2, 170);
        Put(0x20, 8, 4, 777);
        Put(0x20, 33, 2, 22);
        Put(0x21, 4, 2, 0x0301);
        Put(0x22, 4, 4, 2048);
        Put(0x22, 12, 4, kPictureSize);
        Put(0x22, 16, 1, 3);
        pages[0x22].resize(17 + 3 * 9);
        Put(0x24, 88, 4, 12345);
        Put(0x24, 108, 1, 4);
        Put(0x24, 109, 2, 4138);
        Put(0x24, 111, 2, 4130);
    }
};

// An old back with the 6-megapixel sensor, the serial number 20123 and no files, whose shots are done at
// once.
class ScriptedOldBack : public ScriptedBack {
public:
    static constexpr std::uint16_t kStatus = 0x8200;
    static constexpr std::uint16_t kInfoBlock = 0xE654;
    static constexpr std::uint16_t kExpose = 0xE690;
    static constexpr std::uint16_t kBeginImage = 0xE691;
    static constexpr std::uint16_t kImageData = 0xE692;
    static constexpr std::uint16_t kEndImage = 0xE693;
    static constexpr std::uint16_t kBeginFile = 0x821C;
    static constexpr std::uint16_t kFileData = 0x821D;
    static constexpr std::uint16_t kSelectFile = 0xE6A2;

    // The gain map and the defect list.
    std::array<Bytes, 2> files;

    explicit ScriptedOldBack(std::uint32_t firmware = 6050) : ScriptedBack("Brantvek", "Vardelle 6190CPU") {
        replies[0x0100] = {7, 0x01, 0x02};
        replies[0x0101] = {9, 0x4E, 0x9B};
        replies[0x8201] = MakeVersion(4500);
        replies[0x8202] = MakeVersion(firmware);
        replies[kStatus] = {0, 0, 0, 1, 0, 1};
        replies[0xE694] = {0, 31, 0, 27};
        Bytes& info = replies[kInfoBlock] = Bytes(126);
        WriteLittleEndian(info, 82, 2, 20123);
        info[58] = 5;
        info[88] = 2;
        info[104] = 3;
        info[108] = 1;
    }

    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override {
        const std::uint16_t code = GetOldCode(cdb);
        if (code == kExpose) replies[kStatus] = {0, 0, 0, 1, 1, 4};
        if (code == kEndImage || code == 0xE613) replies[kStatus] = {0, 0, 0, 1, 0, 1};
        if (code == kInfoBlock) {
            for (std::size_t i = 0; i < 2; ++i)
                replies[code][122 + 2 * i] = !files[i].empty();
        }
        if (code == kSelectFile) m_file = data[0] & 1;
        if (code == kBeginFile) m_position = 0;
        if (code == kFileData) {
            const Bytes& file = files[m_file];
            const auto at = [&](std::size_t position) {
                return file.begin() + std::min(position, file.size());
            };
            replies[code].assign(at(m_position), at(m_position + data.size()));
            m_position += data.size();
        }
        return ScriptedBack::Execute(cdb, data, completion);
    }

private:
    static Bytes MakeVersion(std::uint32_t version) {
        Bytes reply(126);
        for (std::size_t i = 119; i >= 116; --i, version /= 10)
            reply[i] = version % 10;
        return reply;
    }

    std::size_t m_file = 0;
    std::size_t m_position = 0;
};
