// How the transform buttons change a source's orientation, as plain functions.
#pragma once
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>

namespace Orientation {

using Flip = QVXSDK::Graph::QvxFlipMethod;
enum Step { RotateRight, RotateLeft, MirrorHorizontally, MirrorVertically };

// An unknown orientation stays as it is.
constexpr Flip after(Flip current, Step step)
{
    constexpr int table[8][4] = {{1, 3, 4, 5}, {2, 0, 7, 6}, {3, 1, 5, 4}, {0, 2, 6, 7},
                                 {6, 7, 0, 2}, {7, 6, 2, 0}, {5, 4, 3, 1}, {4, 5, 1, 3}};
    return current >= 0 && current < 8 ? Flip(table[current][step]) : current;
}

} // namespace Orientation
