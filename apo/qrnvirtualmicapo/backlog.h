// Keeps the microphone's delay short. After a stall, or with drifting clocks, more audio waits than the
// reserve. This surplus is dropped in pauses, where nobody hears it, and only after a long time without any
// pause in the middle of a sound. After a longer stall the audio no longer fits the virtual camera's video,
// which is worse than a cut, so the wait is short. When the reserve runs low, the next pause is made longer,
// or each hiccup of the mixer would be a gap.
#pragma once
#include "apo/microphone/ring.h"
#include <algorithm>
#include <climits>

namespace vc::microphone {

class Backlog {
public:
    static constexpr int reserveFrames = 2 * blockFrames; // for the mixer's jitter

    // Call this after each reading, with the number of frames that were read and of those that still wait.
    void observe(int readFrames, int waitingFrames)
    {
        lowest_ = std::min(lowest_, waitingFrames);
        // What was surplus before may be used up by now.
        surplusBlocks_ = std::min(surplusBlocks_, surplusOf(waitingFrames));
        observedFrames_ += readFrames;
        if (observedFrames_ < windowFrames) return;
        surplusBlocks_ = surplusOf(lowest_);
        windowsWithSurplus_ = surplusBlocks_ > 1 ? windowsWithSurplus_ + 1 : 0;
        cutsSound_ = windowsWithSurplus_ >= (surplusBlocks_ < outOfSyncBlocks ? patience : shortPatience);
        restartWindow();
    }

    bool drops(const Block& block)
    {
        if (surplusBlocks_ <= 0 || (!cutsSound_ && !isQuiet(block))) return false;
        --surplusBlocks_;
        restartWindow();
        return true;
    }

    // Whether the block that was played last is played again.
    bool repeats(const Block& played)
    {
        if (surplusBlocks_ >= 0 || !isQuiet(played)) return false;
        surplusBlocks_ = 0;
        restartWindow();
        return true;
    }

private:
    static constexpr int windowFrames = 3 * sampleRate;
    static constexpr int patience = 10, shortPatience = 1; // windows
    static constexpr int outOfSyncBlocks = 8;              // 100 ms with the reserve
    static constexpr int quietPeak = 328;                  // -40 dB

    // -1 when no block waits.
    static int surplusOf(int waitingFrames)
    {
        if (waitingFrames < blockFrames) return -1;
        return std::max(waitingFrames - reserveFrames, 0) / blockFrames;
    }

    static bool isQuiet(const Block& block)
    {
        return std::ranges::all_of(block, [](int sample) { return std::abs(sample) < quietPeak; });
    }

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
