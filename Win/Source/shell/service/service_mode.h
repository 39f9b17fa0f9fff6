#pragma once

// The hidden mode for technicians, which adds calibrations and tests to the Maintenance menu. A marker file
// among the settings switches it on, and so do four letters typed anywhere. It lasts until the program ends.
//
// The letters and the names of the files can be changed in the section [Service] of "QZ.ini".

// At the start, before the main window exists.
void ReadServiceMarkers();
// For every key that goes down.
void ServiceKeySequence(unsigned virtualKey);
// Once; nothing without the main window.
void AddServiceMenu();
