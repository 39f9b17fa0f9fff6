/*
 * Simulates a camera body reached through page 0x2D of a bank back. A mode select of that page
 * passes a frame to Relay, which checks its form, lets Answer act on it and queues the reply; each
 * mode sense of the page then takes one reply from the queue. Writes to flash and EEPROM are
 * counted together, and this count decides when the chosen fault sets in. Tests set the mode and
 * fault beforehand and look at the memories and counters afterwards.
 */
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <numeric>

#include "engine/camera/firmware/kvp_lib.h"
#include "engine/devices/transport/scsi.h"
#include "tests/support/engine/scripted_back.h"

// A bank back with a body's controllers behind its relay page.
class BackWithBody : public ScriptedBankBack {
public:
    using Memory = std::map<std::uint32_t, std::uint8_t>;
    enum class Fault {
        kNone,
        kSilentOnce,
        kSilent,
        // One reply comes together with that to the repeated request; the writes after it are refused.
        kLateThenRefusal,
        kRefusal,
        kShortReply,
        kCablePulled
    };

    // What "BodyFirmwareKeys.txt" must hold for it.
    static constexpr const char* kKeys =
        "FlashUnlock=11223344\r\nGuardValue=5AA5 GuardAddress=f0000000\nDownloadRequest=77010203";

    // The frame starts at offset 16, which leaves 32 bytes for it and the 0xFF that must follow.
    BackWithBody() { pages[0x2D].resize(48); }

    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override {
        if (Has(Fault::kCablePulled)) return m_lastStatus = ScsiStatus::Failed;
        // The reply goes into the page before the base class handles the sense, whereas a select
        // is relayed only after the base class has handled it.
        if (cdb[0] == kHwiModeSense && cdb[2] == 0x2D) ShowNextReply();
        const ScsiStatus status = ScriptedBankBack::Execute(cdb, data, completion);
        if (cdb[0] == kHwiModeSelect && data[8] == 0x2D) Relay(pages[0x2D]);
        return status;
    }

    BodyMode mode = BodyMode::kNormal;
    BodyMode modeAfterReset = BodyMode::kNormal;
    bool relayWorks = true;
    // It begins with that write to flash or EEPROM, counted from 1.
    Fault fault = Fault::kNone;
    int faultyWrite = 0;

    Memory flash;
    Memory eeprom;
    std::vector<Bytes> moduleTests;
    bool finalized = false;
    int resets = 0;

private:
    // With faultyWrite = 3, kSilentOnce holds only while the count is 3, so a repeated write ends
    // it; the other kinds hold from the third write on. With 0 they hold from the start.
    bool Has(Fault kind) const {
        return fault == kind &&
               (kind == Fault::kSilentOnce ? m_writes == faultyWrite : m_writes >= faultyWrite);
    }
    void ShowNextReply() {
        Bytes& page = pages[0x2D];
        page[6] = page[4] && relayWorks;
        page[13] = !m_replies.empty();
        // The old reply bytes stay in the page when nothing waits; only byte 13 tells that there
        // is no new one.
        if (m_replies.empty()) return;
        page[14] = static_cast<std::uint8_t>(m_replies.front().size());
        std::ranges::copy(m_replies.front(), page.begin() + 16);
        m_replies.pop_front();
    }
    void Relay(const Bytes& page) {
        if (page[7] == 1 && mode == BodyMode::kNormal) m_replies.push_back({0x52, 0x84, 1, 0xE5});
        if (!page[10]) return;
        const Bytes frame(page.begin() + 16, page.begin() + 16 + page[11]);
        EXPECT_EQ(std::accumulate(frame.begin(), frame.end(), 0, std::bit_xor()), 0);
        // A frame is receiver, sender, payload length, payload and a checksum that brings the XOR
        // of all bytes to 0. One byte of payload thus makes a frame of 5.
        EXPECT_EQ(frame.size(), frame[2] + 4u);
        EXPECT_EQ(page[16 + frame.size()], 0xFF);
        Put(0x21, 6, 2, mode == BodyMode::kAbsent ? 0x100 : 0);
        // The request takes effect before the faults are considered, so a write whose reply is
        // withheld has still been stored and counted.
        Bytes reply = Answer(frame[0], {frame.begin() + 3, frame.end() - 1});
        if (reply.empty() || mode == BodyMode::kAbsent || Has(Fault::kSilent) || Has(Fault::kSilentOnce))
            return;
        if (Has(Fault::kShortReply)) reply.clear();
        // Receiver and sender change places: {0xE5} in answer to a frame starting 0x84, 0x52
        // becomes {0x52, 0x84, 1, 0xE5}. Replies carry no checksum.
        reply.insert(reply.begin(), {frame[1], frame[0], static_cast<std::uint8_t>(reply.size())});
        // With faultyWrite = 3, the reply to write 3 is held back and comes just ahead of that to
        // write 4; flash writes from the fifth on are refused.
        if (fault == Fault::kLateThenRefusal && m_writes == faultyWrite)
            return m_lateReplies.push_back(reply);
        m_replies.insert(m_replies.end(), m_lateReplies.begin(), m_lateReplies.end());
        m_lateReplies.clear();
        // Other controllers talk too.
        m_replies.insert(m_replies.end(), {{frame[1], 0x99, 5, 0, 0x30, 0, 0, 0}, reply});
    }
    Bytes Answer(std::uint8_t module, const Bytes& request) {
        // This must come first: once unlocked, every request is an address with data, whatever its
        // first byte, until the guard is written.
        if (m_unlocked) return WriteFlash(request);
        if (request == Bytes{0x44, 0x33, 0x22, 0x11}) {
            m_unlocked = true;
            return {0};
        }
        // Handled ahead of the boot check so that a body in boot mode can be reset too. The empty
        // answer means that no reply is queued.
        if (request[0] == 0xF0) {
            ++resets;
            mode = modeAfterReset;
            return {};
        }
        if (mode == BodyMode::kBoot) return {};
        if (request[0] == 0xF6) return {0xE5};
        if (request[0] == 0x80) return {0x81, 0, 0, 0, 0, 0, 0, 0x5A};
        if (request[0] == 0xB1) {
            moduleTests.emplace_back(request.begin() + 1, request.end());
            if (request[1] == 0x77) mode = BodyMode::kService;
            return {0xA1, request[1], 0x12, 0x34, 0x56};
        }
        EXPECT_EQ(module, 0x86);
        EXPECT_EQ(request.size(), 13u);
        // Three bytes of address, then the data, whose count is the second byte less 0x70: 0x78
        // gives 8 bytes, which fill the request of 13.
        Store(eeprom, ReadBigEndian(request, 2, 3), std::span(request).subspan(5, request[1] - 0x70));
        return {0xC1, static_cast<std::uint8_t>(Has(Fault::kRefusal) ? 0x10 : 0x30)};
    }
    Bytes WriteFlash(const Bytes& request) {
        // GuardAddress and GuardValue from kKeys, both with the low byte first. The guard stores
        // no bytes but counts as a write, and if refused it finalizes nothing.
        const bool isGuard = request == Bytes{0, 0, 0, 0xF0, 0xA5, 0x5A};
        Store(flash, ReadLittleEndian(request, 0, 4), std::span(request).subspan(isGuard ? 6 : 4));
        if (Has(Fault::kRefusal) || (fault == Fault::kLateThenRefusal && m_writes > faultyWrite + 1))
            return {9};
        if (!isGuard) return {0};
        finalized = true;
        // If the guard is itself the faulty write, flash stays unlocked, as otherwise its
        // repetition would not be taken as a flash write.
        m_unlocked = fault != Fault::kNone && m_writes == faultyWrite;
        mode = BodyMode::kService;
        return {0xA5};
    }
    void Store(Memory& memory, std::uint32_t address, std::span<const std::uint8_t> data) {
        ++m_writes;
        for (const std::uint8_t byte : data)
            memory[address++] = byte;
    }

    std::deque<Bytes> m_replies;
    std::vector<Bytes> m_lateReplies;
    bool m_unlocked = false;
    int m_writes = 0;
};
