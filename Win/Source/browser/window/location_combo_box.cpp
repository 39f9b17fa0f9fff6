/*
 * Keeps a list of entries in step with the rows of a combo box, so that a row number can be turned
 * into what it stands for and back. Fill empties both and rebuilds them through Add, which appends
 * one row and one entry together. FindEntry and FindFolder return an index into the entries, and
 * ShowCurrent uses it directly as a row, so a row added or removed past Add would shift the
 * meaning of those after it.
 */
#include "Win/Source/browser/window/location_combo_box.h"

#include "Win/Source/framework/texts/text_functions.h"
#include "engine/foundation/application/application_services.h"

namespace {

constexpr int kFavouriteBitmap = 487;
constexpr int kFolderBitmap = 488;

CString FormatShortcut(const char* modifier, const CString& key) {
    const CString plus = GetLocalizedString("+", 44146);
    return CString("\t") + GetLocalizedString("Ctrl", 44143) + plus + modifier + plus + key;
}

}  // namespace

void CLocationComboBox::Fill(bool withImageBank, const Folders& recent, const Folders& favourites) {
    ResetContent();
    m_entries.clear();
    const CString shift = GetLocalizedString("Shift", 44145);
    Add({Kind::Choose}, GetLocalizedString("Choose Location...", 41849) + FormatShortcut(shift, "L"),
        kFolderBitmap);
    Add({Kind::Explore}, GetLocalizedString("Explore Location...", 46055) + FormatShortcut(shift, "O"),
        kFolderBitmap);
    Add({Kind::AddFavourite}, GetLocalizedString("Add to Favorites", 41850), kFavouriteBitmap);
    Add({Kind::RemoveFavourite}, GetLocalizedString("Remove Favorite", 41851), kFavouriteBitmap);
    if (withImageBank) {
        // Separators and headings get an entry of kind None, which keeps the numbering of the rows
        // intact.
        Add({}, kComboSeparator);
        Add({Kind::ImageBank}, GetLocalizedString("Solvane Image Bank", 46072));
    }
    AddHeading(GetLocalizedString("Recent", 41853));
    for (const CString folder : recent)
        Add({Kind::Recent, folder}, folder, kFolderBitmap);
    AddHeading(GetLocalizedString("Favorites", 41852));
    int number = 0;
    for (const CString folder : favourites) {
        // The first favourite gets "Ctrl+Alt+1" with the default texts, the second "Ctrl+Alt+2".
        const CString shortcut = FormatShortcut(GetLocalizedString("Alt", 44144), IntToString(++number));
        // The entry holds the bare folder, because FindFolder compares it whole; only the row's
        // text carries the shortcut.
        Add({Kind::Favourite, folder}, folder + shortcut, kFavouriteBitmap);
    }
}

void CLocationComboBox::Add(const Entry& entry, const CString& text, int bitmapId) {
    AddStringWithBitmap(text, bitmapId);
    m_entries.push_back(entry);
}

void CLocationComboBox::AddHeading(const CString& text) {
    Add({}, kComboSeparator);
    Add({}, kComboDisabledPrefix + text);
}

void CLocationComboBox::ShowCurrent(const CString& folder, bool prefersFavourite) {
    const bool hasFolder = !folder.IsEmpty();
    const int favourite = FindFolder(Kind::Favourite, folder);
    SetItemEnabled(FindEntry(Kind::Explore), hasFolder);
    SetItemEnabled(FindEntry(Kind::AddFavourite), hasFolder && favourite < 0);
    SetItemEnabled(FindEntry(Kind::RemoveFavourite), favourite >= 0);

    int row = hasFolder ? FindFolder(Kind::Recent, folder) : FindEntry(Kind::ImageBank);
    // A recent row wins unless favourites are preferred; a folder that is only a favourite is
    // shown there in either case.
    if (favourite >= 0 && (row < 0 || prefersFavourite)) row = favourite;
    SetCurSel(row >= 0 ? row : FindEntry(Kind::Choose));
}

CLocationComboBox::Entry CLocationComboBox::GetEntry(int row) const {
    return row >= 0 && row < std::ssize(m_entries) && IsSelectableItem(row) ? m_entries[row] : Entry();
}

int CLocationComboBox::FindEntry(Kind kind, int number) const {
    for (int row = 0; row < std::ssize(m_entries); ++row) {
        // The number drops only on a row of the right kind: with 2, the first match leaves 1 and
        // the second returns.
        if (m_entries[row].kind == kind && --number == 0) return row;
    }
    return -1;
}

int CLocationComboBox::FindFolder(Kind kind, const CString& folder) const {
    for (int row = 0; row < std::ssize(m_entries); ++row) {
        if (m_entries[row].kind == kind && m_entries[row].folder == folder) return row;
    }
    return -1;
}
