// How much of a stream its consumers need. Producers observe it and do no work for nobody.
//
//     Demand::Claim claim(demand);                          // a consumer, for as long as it consumes
//     Connection observer = demand.observe(setProducing);   // a producer
//
// Thread-safe and independent of the graphs' locks. Copies share their state. Observers run under the
// demand's lock, on the thread that changes a claim; they may change claims on demands further upstream only.
#pragma once
#include "qvxsdk/DataFlow/Signal.h"
#include <chrono>
#include <gst/gst.h>

namespace QVXSDK::DataFlow {

class Demand {
    struct State;

public:
    enum Level { Idle, Thumbnail, Full };
    static constexpr std::chrono::milliseconds thumbnailInterval{500};

    class Claim {
    public:
        explicit Claim(const Demand& demand, Level level = Full);
        ~Claim() { set(Idle); }
        Claim(const Claim&) = delete;
        Claim& operator=(const Claim&) = delete;
        void set(Level level);

    private:
        const std::shared_ptr<State> mState;
        Level mLevel = Idle;
    };

    Demand();

    // The highest level of all claims.
    Level getLevel() const;
    // Calls the observer now, on every change of the level, and on requestFrame().
    [[nodiscard]] Connection observe(std::function<void(Level)> observer) const;
    // Asks producers that hold their frames back for the current one.
    void requestFrame() const;

    // Every branch that is requested from the tee from now on holds a full claim from its link to its
    // release.
    void claimForBranchesOf(GstElement* tee) const;

private:
    std::shared_ptr<State> mState;
};

} // namespace QVXSDK::DataFlow
