/*
 * Turns the facts of a capture and the names of its profiles into the tagged text of a tip.
 * CInfoLines gathers the lines and the widest extent among them, because the rule stands above the
 * lines in the text while its width is known only after the last one is added.
 */
#include "Win/Source/browser/window/icon_info_tip.h"

#include <algorithm>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/properties/capture_texts.h"
#include "Win/Source/browser/window/tip_texts.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

constexpr int kLeastRuleWidth = 100;

// Collects the lines below the title, and the width of the widest.
class CInfoLines {
public:
    CInfoLines(const CWnd& window, const CString& title) : m_window(window), m_title(title) {
        Measure(title);
    }

    // Measured before escaping, since the escapes are not seen in the tip and would make the rule
    // too wide.
    void Add(const char* label, const CString& value) {
        Measure(label + value);
        m_lines += CString("<br>") + label + "<t>" + EscapeTipText(value);
    }
    void AddHeading(const char* heading) {
        Measure(heading);
        m_lines += CString("<br><br><b>") + heading + "</b>";
    }
    CString GetText() const {
        return FormatCString("<b>%s</b><br><hr=%d>%s", EscapeTipText(m_title), m_width, m_lines);
    }

private:
    void Measure(const CString& text) {
        // Only grows: texts 80 and 140 wide give a rule of 140, while 80 alone leaves it at the
        // least width of 100.
        m_width = std::max(m_width, GetWindowTextExtent(text, &m_window).cx);
    }

    const CWnd& m_window;
    const CString m_title;
    CString m_lines;
    int m_width = kLeastRuleWidth;
};

// A file without a setting, or a setting without a correction, still gets its four lines, with
// empty names, so the panel keeps its shape from picture to picture.
void AddProfiles(CInfoLines& lines, CRawImageFile& file) {
    const CImageSetting* setting = file.GetCurrentSetting();
    const CImageCorrection* correction = setting ? setting->GetCorrection() : nullptr;
    // Takes a pointer to the getter, so that the check for a missing correction stands in one
    // place.
    const auto name = [correction](auto getProfile) {
        return correction ? (correction->*getProfile)().GetName() : "";
    };
    lines.AddHeading(GetLocalizedString("Profiles:", 44163));
    lines.Add(GetLocalizedString("Input:", 44166), name(&CImageCorrection::GetInputProfile));
    lines.Add(GetLocalizedString("RGB:", 44164), name(&CImageCorrection::GetRGBProfile));
    lines.Add(GetLocalizedString("CMYK:", 44165), name(&CImageCorrection::GetCMYKProfile));
    lines.Add(GetLocalizedString("Gray:", 44167), name(&CImageCorrection::GetGrayProfile));
}

}  // namespace

bool CPPIconViewerToolTip::KeepsTipOn(const MSG& message) {
    return message.message == (IsAltKeyDown() ? WM_SYSKEYDOWN : WM_SYSKEYUP);
}

CString BuildIconInfoText(CRawImageFile& file, std::uint64_t fileBytes, bool hasCamera, const CWnd& window) {
    const CaptureFacts facts = ReadCaptureFacts(file, fileBytes, hasCamera);
    CInfoLines lines(window, GetPathBaseName(file.GetFileSpec().GetName()));
    lines.Add(GetLocalizedString("Created:", 43016), facts.created);
    // An empty value is marked here alone; the other lines show the fact as it comes.
    lines.Add(GetLocalizedString("Software:", 44178), facts.software.IsEmpty() ? "--" : facts.software);
    lines.Add(GetLocalizedString("Device:", 43017), facts.device);
    lines.Add(GetLocalizedString("Size:", 43018),
              FormatCString("%i x %i    %s", facts.width, facts.height, facts.size));
    AddProfiles(lines, file);
    return lines.GetText();
}
