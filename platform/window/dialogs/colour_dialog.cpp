/*
 * Runs Qt's colour dialog for CColorDialog, or takes the colour from the function that a living
 * ColourDialogAnswers has put in place. The 16 saved colours are handed to Qt before the dialog
 * and read back after it.
 */
#include "platform/window/dialogs/colour_dialog.h"

#include <QColorDialog>

#include "platform/window/dialogs/dialog_owner.h"
#include "platform/window/native/qt_convert.h"

static ColourDialogAnswers::Answer& TestAnswer() {
    static ColourDialogAnswers::Answer answer;
    return answer;
}

std::array<COLORREF, 16>& CColorDialog::GetSavedCustomColors() {
    static std::array<COLORREF, 16> colours{};
    return colours;
}

int CColorDialog::DoModal() {
    if (TestAnswer()) {
        const std::optional<COLORREF> answer = TestAnswer()(m_colour);
        m_colour = answer.value_or(m_colour);
        return answer ? IDOK : IDCANCEL;
    }
    std::array<COLORREF, 16>& own = GetSavedCustomColors();
    for (std::size_t i = 0; i < own.size(); ++i)
        QColorDialog::setCustomColor(static_cast<int>(i), ToQColor(own[i]));
    const DialogOwner owner(m_parent);
    const QColor chosen = QColorDialog::getColor(ToQColor(m_colour), owner.GetWidget());
    // Read back before the test for Cancel, so colours that the user mixed are kept either way.
    for (std::size_t i = 0; i < own.size(); ++i)
        own[i] = FromQColor(QColorDialog::customColor(static_cast<int>(i)));
    if (!chosen.isValid()) return IDCANCEL;
    m_colour = FromQColor(chosen);
    return IDOK;
}

ColourDialogAnswers::ColourDialogAnswers(Answer answer)
    : m_former(std::exchange(TestAnswer(), std::move(answer))) {}

// Puts the former function back, so nested objects must end in reverse order.
ColourDialogAnswers::~ColourDialogAnswers() {
    TestAnswer() = std::move(m_former);
}
