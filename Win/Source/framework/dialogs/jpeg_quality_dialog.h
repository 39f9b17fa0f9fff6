#pragma once

#include <optional>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "engine/imagemodel/jpeg_options.h"

// Asks for the quality of a JPEG conversion.
class CJpegQualityDialog : public CThemeDialog {
public:
    explicit CJpegQualityDialog(CWnd* parent = nullptr);

    // Any other value than the six of the list shows as the normal one.
    void SetQuality(JpegQuality quality) { m_quality = quality; }
    JpegQuality GetQuality() const { return m_quality; }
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

    JpegQuality m_quality = JpegQuality::kNotChosen;
    bool m_replacesInks = false;
    CThemeComboBox m_qualityList;
};

// The options for a JPEG file; nothing when the user cancels. A user who wishes so is asked only while Alt is
// held, except for a CMYK image, which becomes RGB.
std::optional<JpegOptions> AskJpegQuality(const JpegOptions& proposed, bool isCmyk, CWnd* parent);
