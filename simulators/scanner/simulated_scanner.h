// A film scanner: its command set, mechanics and memory. It comes calibrated, as from the factory, but
// without white tables for prints.
//
// The newer protocol (class 2) has mode pages, and its lines show what the last mode command or SCAN chose.
// On the older one (class 1) each window delivers dark lines, white lines and then the picture.
#pragma once

#include <map>
#include <string>

#include "simulators/scanner/film_holder.h"
#include "simulators/scanner/line_sensor.h"
#include "simulators/simulated_device.h"

enum class ScannerProfile {
    // Model 5, class 2.
    T50,
    // Model 4, class 1.
    BirchIII,
};

struct ScannerSetup {
    ScannerProfile profile = ScannerProfile::T50;
    Film film = Film::Slide;
    Holder holder = Holder::Medium60x60;
    // What the pictures or places show in turn.
    CFilmHolder::Scenes scenes{};
    // Empty: the profile's own.
    std::string serial{};
    std::string revision{};
    // How far the film bulges out of the holder's plane, in motor steps: what the autofocus should find.
    std::int32_t filmSag = 500;
    // Every so many reads of a picture return the busy marker; 0 for never.
    std::uint32_t busyMarkerInterval = 97;
    // The slide in this place of a feeder doesn't leave the gate; 0 for none.
    int jammedPlace = 0;
    // 0 is a dead lamp.
    float lampBrightness = 1;
    // Below this resolution so much light falls on four binned pixels that no exposure is short enough.
    float lowestBinnedResolution = 2000;
};

class CSimulatedScanner final : public CSimulatedDevice {
public:
    explicit CSimulatedScanner(const ScannerSetup& setup = {});

    // --- For tests ---

    void Load(Holder holder, Film film);
    // In the holder that is loaded next.
    void SetScenes(const CFilmHolder::Scenes& scenes);
    // Another scanner of this model is put on the cable.
    void BecomeAnother(const std::string& serial, std::optional<ScannerProfile> profile = {});
    CFilmHolder GetHolder() const;
    bool IsScanning() const;
    // How far out of focus the last picture was scanned, in motor steps.
    double GetFocusError() const;
    // A page from its code on, and a vendor buffer of the older protocol.
    Bytes GetPage(std::uint8_t code, bool stored) const;
    void SetPage(bool stored, const Bytes& page);
    Bytes GetBuffer(std::uint8_t id) const;
    // The last complete upload of a data type; the older ways to send firmware count as type 6.
    Bytes GetUpload(std::uint8_t type) const;
    int GetRestartCount() const;
    // True when it was restarted on a firmware that had not arrived whole.
    bool IsBricked() const;

private:
    struct Window {
        double linesPerInch = 1000;
        int left = 0, top = 0, pixels = 0, lines = 0, take = 1;
        std::int32_t start = 0;
        bool reflective = false;
        // Of the usual light on the film.
        int lightPercent = 100;
        int lineDistance = 0;
        // Class 1: what comes before the picture.
        int darkLines = 0, whiteLines = 0;
        bool bigEndian = false;
    };
    // What the lines show.
    enum class View { Dark, White, Still, Picture, FocusSweep, AutofocusSweep };
    struct Upload {
        std::uint8_t headerType = 0;
        std::uint32_t length = 0, sum = 0;
        Bytes data;
    };

    void Answer(Exchange& exchange) override;
    void AnswerClass1(Exchange& exchange);
    void AnswerClass2(Exchange& exchange);
    std::array<std::uint8_t, 96> GetInquiry() const override;
    void OnPowerUp() override;
    bool IsClass2() const { return m_setup.profile == ScannerProfile::T50; }

    // scanner_mechanics.cpp
    void SetWindow(Exchange& exchange);
    void TakeClass1Window(std::span<const std::uint8_t> list);
    void TakeClass2Window(std::span<const std::uint8_t> list);
    void SetMode(Exchange& exchange);
    void StartScan(Exchange& exchange);
    void MoveMotor(Exchange& exchange);
    void MoveFeeder(std::int32_t place);
    void ReportMotor(Exchange& exchange);
    void ReportStatusWord(Exchange& exchange);
    void Show(View view);

    // scanner_lines.cpp
    void ReadLines(Exchange& exchange);
    void MakeLine(std::span<std::uint8_t> bytes);
    std::array<const SceneColour*, 3> GetLight(int line);
    const SceneColour* GetRow(int row);
    void RenderFilm(float along, std::int32_t zoom, std::int32_t focus, std::vector<SceneColour>& row);
    void RenderStill(std::vector<SceneColour>& row);
    double GetDefocus(std::int32_t zoom, std::int32_t focus) const;
    float GetAlong(std::int32_t windowStart) const;

    // scanner_memory.cpp
    void CalibrateAtFactory();
    void WriteFactoryPages();
    void WriteFactoryBuffers();
    void UpdateLivePages();
    void SenseMode(Exchange& exchange);
    void SelectMode(Exchange& exchange);
    void SenseLog(Exchange& exchange);
    void ReadBuffer(Exchange& exchange);
    void WriteBuffer(Exchange& exchange);
    void WriteTypedData(Exchange& exchange);
    void ReadWhiteTable(Exchange& exchange);
    void DownloadArea(Exchange& exchange);
    void Restart();

    ScannerSetup m_setup;
    Lens m_lens;
    CFilmHolder m_holder;
    CLineSensor m_sensor;

    Window m_window;
    View m_view = View::Dark;
    std::int32_t m_position = 0, m_zoom = 0, m_focus = 0;
    std::int32_t m_stripCounters[2] = {};
    int m_place = 0;
    std::uint64_t m_movingUntil = 0;
    bool m_lampOn = true;
    bool m_offsetsAdjusted = false;
    // The amplifiers make up for less light.
    bool m_gainsAdjusted = false;
    // The integration time times the take.
    double m_exposure = 0;
    double m_focusError = 0;
    int m_nextLine = 0;
    std::uint32_t m_pictureReads = 0;

    // The rows of film that the three colours still have to see, by row number modulo their count.
    std::vector<std::vector<SceneColour>> m_rows;
    std::vector<int> m_rowNumbers;
    std::vector<SceneColour> m_scratch;
    std::vector<std::uint16_t> m_samples;

    // Working values first, then the stored ones.
    std::map<std::uint8_t, Bytes> m_pages[2];
    std::map<std::uint8_t, Bytes> m_buffers;
    std::map<std::uint8_t, Bytes> m_uploads;
    std::optional<Upload> m_upload;
    std::size_t m_whiteTableOffset = 0;
    // Firmware on its way by one of the older commands, by offset.
    std::map<std::uint32_t, Bytes> m_firmwareBlocks;
    std::uint32_t m_scanCounts[2] = {};
    std::uint32_t m_powerUps = 0;
    int m_restarts = 0;
    bool m_bricked = false;
};
