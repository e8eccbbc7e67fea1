// The clock-driven core of qvxlivecompositor: one thread that mixes a frame for each slot of the output's
// frame rate. Slots are multiples of the frame duration in running time, so all mixers with one rate and one
// base time share them.
//
// Every member may be called from any thread. Inputs never block.
//
// What covers a source while it is replaced: the mixer goes on with what was last seen at a zorder while a
// visible input there has no frame, for two seconds if the input has ended, and for ten if it has not begun.
// So nothing beneath it is uncovered, as long as the others keep their part. The application (VideoSources,
// CameraSource) adds the successor with the z-order of the source that it replaces, before it removes that
// one. The engine sets the zorder of a new input first (GraphSources), and sends no frame of an image that
// only holds the place of a source that is opening (QvxImageSourceProperty::mIsStandIn). An input that was
// moved to the zorder covers for nobody.
#pragma once
#include "frame-queue.h"
#include "layer.h"
#include <condition_variable>
#include <functional>
#include <map>
#include <thread>

namespace vc::elements {

class LiveMixer {
public:
    // One sink pad. The mixer's lock guards everything but `layer` and `place`.
    struct Input {
        GstPad* pad = nullptr;
        PadLayer layer;
        guint zorder = 0;
        std::optional<GstVideoInfo> info; // none before caps and after EOS
        GstSegment segment{};
        FrameQueue frames;
        GstClockTime lastArrival = 0;
        std::optional<guint> place; // the zorder in the last slot, if it was visible; mixing thread only
    };
    // Both are called on the mixing thread without a lock.
    struct Listener {
        std::function<void()> resumed;
        std::function<void()> late;
    };

    LiveMixer(GstElement* element, GstPad* output, Listener listener);
    ~LiveMixer() { stop(); }

    // A new input lies on top of the others.
    void addInput(const std::shared_ptr<Input>& input);
    void removeInput(const std::shared_ptr<Input>& input);
    void setZOrder(Input& input, guint zorder);
    guint zOrder(const Input& input) const;
    bool handleEvent(Input& input, GstEvent* event);
    void push(Input& input, GstPtr<GstBuffer> buffer);

    // 0 mixes every slot, a positive value one frame per interval, a negative one nothing.
    void setInterval(GstClockTimeDiff interval);
    GstClockTimeDiff interval() const;
    void setLatency(GstClockTime latency);
    GstClockTime latency() const;
    // The longest time from a slot until its frame is pushed.
    GstClockTime maxDelay() const;

    void start();
    void setPlaying(bool playing);
    void stop();

    BackgroundSetting background;

private:
    using Lock = std::unique_lock<std::mutex>;
    struct Layer;
    struct Shown {
        std::shared_ptr<Input> input;
        GstPtr<GstBuffer> buffer;
        GstVideoInfo info{};
        PadLayer::Settings settings;
        GstClockTime time = 0;
    };

    void run();
    bool waitForDemand(Lock& lock);
    void resume(Lock& lock);
    void waitForSlot(Lock& lock);
    void waitUntil(Lock& lock, GstClockTime time, const std::function<bool()>& done);
    void updateUpstreamLatency(Lock& lock);
    void mix(Lock& lock);
    void coverGaps(std::vector<Layer>& layers, GstClockTime time);
    void remember(const Layer& layer, GstClockTime time);
    bool cover(Layer& layer, GstClockTime time);
    bool negotiate();

    bool isActive() const { return playing_ && !stopping_ && interval_ >= 0; }
    GstClockTime deadline() const;
    GstClockTime now() const;
    GstClockTime timeOf(guint64 slot) const;
    guint64 slotAt(GstClockTime time) const;
    FrameQueue::Slot currentSlot() const { return {timeOf(slot_), timeOf(slot_ + 1) - timeOf(slot_)}; }

    GstElement* const element_;
    GstPad* const output_;
    const Listener listener_;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::shared_ptr<Input>> inputs_; // sorted by zorder
    GstClockTimeDiff interval_ = 0;
    GstClockTime latency_ = 0, upstreamLatency_ = 0;
    GstClockTime nextLatencyQuery_ = 0;
    bool playing_ = false, stopping_ = false;
    bool paused_ = true;        // inputs keep only their newest frame
    bool awaitsFrames_ = false; // an arriving frame must wake the thread

    // Mixing thread only.
    GstVideoInfo info_{};
    std::unique_ptr<const FramePool> pool_; // null while no frames are needed
    bool isNegotiated_ = false;
    guint64 slot_ = 0;
    GstClockTime lastMixed_ = 0;
    std::map<guint, Shown> shown_; // the last picture of each zorder
    texture::Mixer mixer_;
    EncoderCopies copies_;
    std::thread thread_;
};

} // namespace vc::elements
