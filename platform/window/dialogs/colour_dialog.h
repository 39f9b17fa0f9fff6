// Asks for a colour, with 16 places for colours that the user mixed.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "platform/window/drawing/colours.h"
#include "platform/window/messages/message.h"
#include "platform/window/window_constants.h"

constexpr UINT CC_RGBINIT = 0x1;  // starts with the given colour
constexpr UINT CC_FULLOPEN = 0x2;

class CColorDialog {
public:
    explicit CColorDialog(COLORREF initial = 0, UINT flags = 0, CWnd* parent = nullptr)
        : m_colour(flags & CC_RGBINIT ? initial : 0), m_parent(parent) {}

    int DoModal();  // IDOK or IDCANCEL
    COLORREF GetColor() const { return m_colour; }

    // One table for the whole program. Clear it before DoModal to start with 16 black ones.
    static std::array<COLORREF, 16>& GetSavedCustomColors();

private:
    COLORREF m_colour;
    CWnd* m_parent;
};

// Answers colour dialogs while it lives, in place of the user; nothing is Cancel.
class ColourDialogAnswers {
public:
    using Answer = std::function<std::optional<COLORREF>(COLORREF initial)>;
    explicit ColourDialogAnswers(Answer answer);
    ~ColourDialogAnswers();
    ColourDialogAnswers(const ColourDialogAnswers&) = delete;
    ColourDialogAnswers& operator=(const ColourDialogAnswers&) = delete;

private:
    Answer m_former;
};
