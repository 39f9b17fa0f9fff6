#pragma once

class CWnd;

// Where in "UserLinks.ini" a window keeps its upper left corner from one run of the program to the next.
// Nothing is read or written while that file doesn't exist.
struct StoredPosition {
    void Save(const CWnd& window) const;
    // A position on a screen that is gone comes into the nearest one.
    void Restore(CWnd& window) const;

    const char* section;
    const char* leftKey;
    const char* topKey;
};
