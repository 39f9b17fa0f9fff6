#pragma once

#include <vector>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"

// The location chooser of a browser window: commands, the image bank, and the recent and favourite folders.
// It knows what each of its rows stands for.
class CLocationComboBox : public CThemeComboBox {
public:
    enum class Kind { None, Choose, Explore, AddFavourite, RemoveFavourite, ImageBank, Recent, Favourite };
    struct Entry {
        Kind kind = Kind::None;
        CString folder = {};
    };
    using Folders = std::vector<std::string>;

    void Fill(bool withImageBank, const Folders& recent, const Folders& favourites);
    // Selects the folder, among the favourites if it is one and they are preferred, and enables the commands
    // that suit it. The empty folder is the image bank.
    void ShowCurrent(const CString& folder, bool prefersFavourite);

    // Of kind None for a heading, a separator and a missing row.
    Entry GetEntry(int row) const;
    // The row of the n-th entry of that kind, counted from 1; -1 when there is none.
    int FindEntry(Kind kind, int number = 1) const;

private:
    void Add(const Entry& entry, const CString& text, int bitmapId = -1);
    void AddHeading(const CString& text);
    int FindFolder(Kind kind, const CString& folder) const;

    std::vector<Entry> m_entries;
};
