// Detects faces beside the stream. One worker detects and a second reports, so neither a slow detection nor a
// slow listener holds up a frame. Any thread may call.
#pragma once
#include "platform/gst/ptr.h"
#include "platform/tasks/queue.h"
#include "qvxAiDetector/qvxfacelandmark.h"
#include "thumbnail.h"
#include "video/facerecord.h"
#include <deque>
#include <mutex>
#include <string>

namespace vc::faces {

struct Options {
    std::string folder;
    int enabled, confidence, performance, maxFaces, intervalMs, flipMode;
};

class Tracker {
public:
    // `count` is -1 if detection failed; `faces` is null if there are none. Called with no lock held.
    using Listener = std::function<void(int count, const video::FaceRecord* faces)>;
    explicit Tracker(Listener listener) : listener_(std::move(listener)) {}

    Options options() const;
    void changeOptions(const std::function<void(Options&)>& change);

    // Takes a reference to the frame if detection is enabled, due and idle.
    void offer(GstBuffer* buffer, const GstVideoInfo& info);
    // Drops pending work; afterwards the listener is not running. Not concurrently with offer().
    void flush();

private:
    using Clock = tasks::Queue::Clock;
    struct Result {
        int count;
        std::vector<video::FaceRecord> faces;
    };
    void analyse(GstPtr<GstBuffer> buffer, const GstVideoInfo& info);
    bool prepareDetector(const Options& options);
    Result detect(const Thumbnail& thumbnail, const Options& options);
    void report(Result result);

    const Listener listener_;

    mutable std::mutex mutex_; // guards the next five
    Options options_{};
    Clock::time_point lastOffer_;
    bool busy_ = false;
    GstPtr<GstBuffer> pending_;
    std::deque<Result> results_;

    // Only for the detection worker.
    std::unique_ptr<FaceLandmarkDetector, decltype(&qvxDeleteFaceLandmarkDetector)> detector_{
        nullptr, qvxDeleteFaceLandmarkDetector};
    std::string detectorFolder_;
    Clock::time_point nextAttempt_;

    tasks::Queue reporting_, detection_; // last, so that they stop first
};

} // namespace vc::faces
