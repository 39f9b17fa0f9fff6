#pragma once

// Which of the preview window's tool buttons shows and hides a tool window. Some windows share a number.
enum class ToolKind : int {
    None = -1,
    Gradation = 0,
    Histogram = 1,
    ColorCorrection = 2,
    Texture = 3,
    BatchScan = 4,
    Detail = 6,
    CustomFrames = 7,
    Exposure = 8,
    ColorInfo = 9,
    LiveVideo = 10,
    Tasks = 10,
    RawFileProperties = 11,
};
