// How the transform buttons change a source's orientation, as plain functions.
#pragma once
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>

namespace Orientation {

using Flip = QVXSDK::Graph::QvxFlipMethod;
enum Step { RotateRight, RotateLeft, MirrorHorizontally, MirrorVertically };

// An unknown orientation stays as it is.
constexpr Flip after(Flip current, Step step)
{
    // 6 mirrors along the diagonal from the upper left, 7 along that from the upper right.
    constexpr int table[8][4] = {{1, 3, 4, 5}, {2, 0, 6, 7}, {3, 1, 5, 4}, {0, 2, 7, 6},
                                 {7, 6, 0, 2}, {6, 7, 2, 0}, {4, 5, 1, 3}, {5, 4, 3, 1}};
    return current >= 0 && current < 8 ? Flip(table[current][step]) : current;
}

} // namespace Orientation
