// A back of the oldest family ("Skarnvold 6190") with 6 or 16 million pixels: numbered commands, a gain map
// and a defect list in its memory, and 8-bit live video. It keeps the pictures that were taken at the camera
// until they are read, or until the host ends the sequence.
#pragma once

#include <deque>

#include "simulators/back/simulated_back.h"

class CSimulatedOldBack : public CSimulatedBack {
public:
    // Firmware from 6044 on; above 6102 it can verify its blocks.
    explicit CSimulatedOldBack(const BackSetup& setup = {});

    // A verified block, after that many good ones, loses its first word on the way.
    void DamageVerifiedBlock(int after);

protected:
    void Answer(Exchange& exchange) override;
    std::array<std::uint8_t, 96> GetInquiry() const override;
    void OnPowerUp() override;
    void OnShutterPressed() override;
    AdcCodes GetAdcCodes() override { return m_state.codes; }

private:
    static constexpr AdcCodes kStoredCodes{.offset = 0, .gain = 64};

    struct LiveWindow {
        int binning = 1;
        int top = 0;
        int left = 0;
        int rows = 0;
        int columns = 0;
        float gain = 1;
        std::uint32_t milliseconds = 100;
    };
    struct State {
        bool isRebooted = true;
        std::uint8_t sequence = 0;
        int shotIndex = 0;
        std::uint32_t milliseconds = kShortestIntegration;
        bool isDark = false;
        // The next one to be sent comes first.
        std::deque<Shot> images{};
        std::uint64_t readyAt = 0;
        std::optional<CDataStream> transfer{};
        bool sendsDefectList = false;
        Bytes written{};
        Bytes toldBody{};
        std::uint64_t flashedAt = 0;
        AdcCodes codes = kStoredCodes;
        LiveWindow live{};
    };

    void AnswerRead(Exchange& exchange, std::uint16_t command, std::size_t length);
    void AnswerWrite(Exchange& exchange, std::uint16_t command, std::span<const std::uint8_t> data);
    void TellBody(std::span<const std::uint8_t> bytes);
    Bytes GetStatus(std::uint64_t now) const;
    Bytes GetInformation() const;
    Bytes GetBodyRecord();
    void SetSequence(std::uint8_t sequence, std::uint64_t now);
    void SetUpLiveVideo(std::span<const std::uint8_t> data);
    void Expose(std::uint64_t now);
    void BeginImage(std::uint64_t now);
    CDataStream& GetTransfer();
    void SendVerifiedBlock(std::span<std::uint8_t> block);
    CDataStream OpenFile(bool isDefectList);
    CDataStream MakeGainMapFile();
    CDataStream MakeDefectListFile() const;
    Bytes MakeLiveFrame();

    State m_state;
    bool m_isCalibrated;
    // The gain map and the defect list; empty while they are the factory's.
    std::array<Bytes, 2> m_flashedFiles;
    int m_blocksUntilDamage = -1;
};
