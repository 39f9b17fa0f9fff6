#pragma once

// The physical pixels for each unit of the desktop, on the finest screen: 2 at 200 %. It tells how many
// pixels a bitmap needs to be sharp in a window that counts in those units.
double GetScreenPixelRatio();
