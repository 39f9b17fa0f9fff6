// The edition back ("Marlo Ruk"), on a body whose dials only the photographer can turn. It corrects its
// images itself, except in the service mode that sends the whole readout, and keeps pictures as files on a
// card.
#pragma once

#include "simulators/back/paged_back.h"

class CSimulatedEditionBack : public CSimulatedPagedBack {
public:
    explicit CSimulatedEditionBack(const BackSetup& setup = {});

    void SetLens(std::uint8_t id, std::uint16_t focalLength);
    // Every entry of the card's table: a folder and a JPEG file, then the pictures as DNG and TIFF files by
    // turns.
    std::vector<std::string> GetFileNames() const;
    const SensorModel& GetReadoutModel() const override { return m_uncorrectedSensor.GetModel(); }

protected:
    std::array<std::uint8_t, 96> GetInquiry() const override;
    void OnPowerUp() override;
    void OnShutterPressed() override;
    AdcCodes GetAdcCodes() override;
    void AnswerOther(Exchange& exchange) override;
    void ReadMemory(Exchange& exchange, std::uint8_t kind, std::uint32_t address,
                    std::span<std::uint8_t> data) override;
    void RefreshPage(std::uint8_t code, Bytes& page) override;
    void OnPageWritten(std::uint8_t code, Bytes& page) override;

private:
    struct CardEntry {
        std::string name;
        // 0 for what is no raw file.
        std::uint32_t pictureNumber = 0;
        int rotation = 0;
    };

    void AddPages();
    void WriteCalibration(Exchange& exchange);
    void Expose(std::uint32_t milliseconds, bool corrected);
    CDataStream::RowMaker MakeCorrectedRows(const Shot& shot, int width, int height) const;
    CDataStream MakeFileTable() const;
    CDataStream OpenFile(std::size_t index);

    CAreaSensor m_uncorrectedSensor;
    std::vector<CardEntry> m_card;
    Bytes m_calibration;
    std::optional<CDataStream> m_transfer;
};
