#pragma once

#include <optional>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"

// Asks for the quality of a JPEG conversion: 0, 256, 512, 768, 1023 or 1024 (lossless).
class CJpegQualityDialog : public CThemeDialog {
public:
    static constexpr std::int32_t kNormalQuality = 512;

    explicit CJpegQualityDialog(CWnd* parent = nullptr);

    // Any other value than the six shows as the normal one.
    void SetQuality(std::int32_t quality) { m_quality = quality; }
    std::int32_t GetQuality() const { return m_quality; }
    // Tells that the file will not hold the inks that were asked for.
    void SetReplacesInks(bool replaces) { m_replacesInks = replaces; }
    // The user's wish to see the dialog only while Alt is held. It lasts until the program ends.
    static bool IsShownOnlyWithAlt();

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnOnlyWithAlt();

    std::int32_t m_quality = -1;
    bool m_replacesInks = false;
    CThemeComboBox m_qualityList;
};

// The quality for a JPEG file; nothing when the user cancels. A user who wishes so is asked only while Alt is
// held, except for a CMYK image, which becomes RGB.
std::optional<std::int16_t> AskJpegQuality(std::int16_t proposed, bool isCmyk, CWnd* parent);
