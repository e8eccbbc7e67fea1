// Keeps the microphone's delay short. After a stall, or with drifting clocks, more audio waits than is
// needed. The surplus is dropped in pauses, where nobody hears it, and only after a long time without any
// pause in the middle of a sound. After a longer stall the audio no longer fits the virtual camera's video,
// which is worse than a cut, so the wait is short.
#pragma once
#include "apo/microphone/ring.h"
#include <algorithm>
#include <climits>

namespace vc::microphone {

class Backlog {
public:
    // What should be left after each reading, because blocks do not arrive evenly.
    static constexpr int reserveFrames = blockFrames;

    // Call this after each reading, with the number of frames that were read and of those that still wait.
    void observe(int readFrames, int waitingFrames)
    {
        lowest_ = std::min(lowest_, waitingFrames);
        // A gap in the audio is a pause too, but it may have used up what was surplus before.
        surplusBlocks_ = std::min(surplusBlocks_, surplusIn(waitingFrames));
        observedFrames_ += readFrames;
        if (observedFrames_ < sampleRate) return;
        surplusBlocks_ = surplusIn(lowest_);
        windowsWithSurplus_ = surplusBlocks_ > 1 ? windowsWithSurplus_ + 1 : 0;
        cutsSound_ = windowsWithSurplus_ >= (surplusBlocks_ < outOfSyncBlocks ? patience : shortPatience);
        restartWindow();
    }

    bool drops(const Block& block)
    {
        const auto isQuiet = [](int sample) { return std::abs(sample) < quietPeak; };
        if (!surplusBlocks_ || (!cutsSound_ && !std::ranges::all_of(block, isQuiet))) return false;
        --surplusBlocks_;
        restartWindow();
        return true;
    }

private:
    static constexpr int patience = 30, shortPatience = 3; // windows of a second
    static constexpr int outOfSyncBlocks = 10;             // 100 ms
    static constexpr int quietPeak = 328;                  // -40 dB

    static int surplusIn(int frames) { return std::max(0, frames - reserveFrames) / blockFrames; }

    void restartWindow()
    {
        observedFrames_ = 0;
        lowest_ = INT_MAX;
    }

    int observedFrames_ = 0, lowest_ = INT_MAX;
    int surplusBlocks_ = 0, windowsWithSurplus_ = 0;
    bool cutsSound_ = false;
};

} // namespace vc::microphone
