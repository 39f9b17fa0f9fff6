#pragma once

// The two pages of a properties window, which owns them. They only show; what changes the file is done by
// that window.

#include <array>

#include "Win/Source/browser/properties/info_lists.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "engine/rawfiles/tiff/iptc_handler.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/kits/pp_tool_tip.h"

struct CaptureFacts;

// Has several lines, so it keeps the Up key, which is a shortcut elsewhere.
class CCaptionEdit : public CRichAccelAwareEdit {
public:
    bool HasOwnUndo() const override { return true; }
    bool FilterMessage(MSG* message) override {
        return message->wParam != VK_UP && CRichAccelAwareEdit::FilterMessage(message);
    }
};

// Device and exposure, and the IPTC texts.
class CQvxGeneralInfo : public CDialog {
public:
    explicit CQvxGeneralInfo(CQvxInfoWindow& owner);

    void ShowFacts(const CaptureFacts& facts, const CString& modified);
    // A field that the user is changing keeps its text.
    void ShowTexts(const CIPTCHandler& texts);
    // Of the by-line, the rights notice or the caption.
    CString GetText(CTagIPTC::DataSet dataSet);
    CKeywordList& GetKeywordList() { return m_keywords; }
    bool IsCaption(const CWnd* control) const { return control == &m_caption; }
    // That isn't in the file yet.
    bool HasNewText() const;
    // Has the owner write what was changed in the fields.
    void CommitFields();
    // Before the window closes. False, and the text stays, when one cannot be written and the user learns it
    // only now; the next time it gives way to what the file holds.
    bool FinishFields();
    // To what the file holds.
    void ResetFields();
    void DisableEditing();
    void UpdateButtons();
    void LayOut();

    bool OnInitDialog() override;
    bool PreTranslateMessage(MSG* message) override;

private:
    struct Field {
        CEdit& edit;
        CTagIPTC::DataSet dataSet;
        // As the field returned it when it was last filled or written, so that other line ends are no change.
        CString remembered = {};
        // What could not be written.
        CString refused = {};

        bool IsChanged() const { return edit.GetWindowText() != remembered; }
    };

    const MessageMap& GetMessageMap() const override;
    void OnFieldLeft();
    void OnAddKeyword();
    void OnRemoveKeywords();
    void OnToolTipText(NMHDR* notification);

    CQvxInfoWindow& m_owner;
    CWordsEdit m_byline;
    CWordsEdit m_copyright;
    CCaptionEdit m_caption;
    CKeywordList m_keywords;
    CPPToolTip m_toolTip;
    std::array<Field, 3> m_fields;
    bool m_isCommitting = false;
};

// The settings that are stored in the file.
class CQvxHistoryInfo : public CDialog {
public:
    explicit CQvxHistoryInfo(CQvxInfoWindow& owner) : m_owner(owner), m_settings(owner) {}

    CSettingsList& GetSettingsList() { return m_settings; }
    void UpdateButtons();
    void LayOut();

    bool OnInitDialog() override;
    // The keys are the owner's.
    bool PreTranslateMessage(MSG* message) override { return false; }

private:
    const MessageMap& GetMessageMap() const override;
    void OnButton(UINT id);
    void OnShow();

    CQvxInfoWindow& m_owner;
    CSettingsList m_settings;
};
