// The graphics API that a graph renders with, and the ways to flip or rotate video.
#pragma once

namespace QVXSDK::Graph {

enum QvxGraphicsAPI : int {
    GRAPHICS_API_NONE = -1, // the graph chooses one, and its feature reports the choice; not for HDR
    GRAPHICS_API_OPENGL = 0,
    GRAPHICS_API_VULKAN = 1,
    GRAPHICS_API_D3D11 = 2,
    GRAPHICS_API_NVIDIA_EMBEDDED = 3,
    GRAPHICS_API_QUALCOMM = 4,
};

enum QvxFlipMethod : int {
    FLIP_METHOD_NONE = 0,
    FLIP_METHOD_CLOCKWISE = 1,
    FLIP_METHOD_ROTATE_180 = 2,
    FLIP_METHOD_COUNTERCLOCKWISE = 3,
    FLIP_METHOD_HORIZONTAL = 4, // left to right
    FLIP_METHOD_VERTICAL = 5,   // top to bottom
    FLIP_METHOD_UPPER_LEFT_DIAGONAL = 6,
    FLIP_METHOD_UPPER_RIGHT_DIAGONAL = 7,
};

} // namespace QVXSDK::Graph
