#include "tracker.h"

using namespace std::chrono_literals;

namespace vc::faces {

constexpr size_t maxWaitingResults = 3;
constexpr auto retryDelay = 100ms; // after the models could not be loaded

Options Tracker::options() const
{
    const std::lock_guard lock(mutex_);
    return options_;
}

void Tracker::changeOptions(const std::function<void(Options&)>& change)
{
    const std::lock_guard lock(mutex_);
    const bool wasEnabled = options_.enabled;
    change(options_);
    if (wasEnabled && !options_.enabled) detection_.post([this] { detector_.reset(); });
}

void Tracker::offer(GstBuffer* buffer, const GstVideoInfo& info)
{
    const auto now = Clock::now();
    const std::lock_guard lock(mutex_);
    const bool due = lastOffer_ == Clock::time_point() || now - lastOffer_ >= 1ms * options_.intervalMs;
    if (!options_.enabled || busy_ || !due) return;
    busy_ = true;
    lastOffer_ = now;
    pending_ = addRef(buffer);
    detection_.post([this, info] {
        std::unique_lock lock(mutex_);
        GstPtr<GstBuffer> frame = std::move(pending_);
        lock.unlock();
        analyse(std::move(frame), info);
        lock.lock();
        busy_ = false;
    });
}

void Tracker::flush()
{
    for (tasks::Queue* const worker : {&detection_, &reporting_}) {
        worker->cancel();
        worker->waitForRunning();
    }
    const std::lock_guard lock(mutex_);
    busy_ = false;
    pending_.reset();
    results_.clear();
}

void Tracker::analyse(GstPtr<GstBuffer> buffer, const GstVideoInfo& info)
{
    const std::optional<Thumbnail> thumbnail = makeThumbnail(buffer.get(), info);
    buffer.reset(); // a camera has only a few buffers
    const Options current = options();
    if (thumbnail && current.enabled && prepareDetector(current)) report(detect(*thumbnail, current));
}

bool Tracker::prepareDetector(const Options& options)
{
    if (options.folder != detectorFolder_) detector_.reset();
    if (!detector_ && !options.folder.empty() && Clock::now() >= nextAttempt_) {
        detectorFolder_ = options.folder;
        detector_.reset(qvxCreateFaceLandmarkDetector(nullptr, options.folder.c_str(), nullptr));
        if (!detector_) nextAttempt_ = Clock::now() + retryDelay;
    }
    return detector_ != nullptr;
}

Tracker::Result Tracker::detect(const Thumbnail& thumbnail, const Options& options)
{
    FaceLandmarkDetector* const detector = detector_.get();
    const int found = qvxFaceDetect(detector, thumbnail.pixels.data(), thumbnail.width, thumbnail.height,
                                    3 * thumbnail.width, true, options.flipMode);
    if (found <= 0) return {found};
    std::vector<RefinedFaceMesh> meshes(found);
    qvxGetRefinedFaceLandmarkArray(detector, meshes.data(), meshes.size());

    const auto toFrame = [&](float value) { return int32_t(value / thumbnail.scale); };
    Result result{};
    for (int i = 0; i < found && result.count < options.maxFaces; ++i) {
        if (qvxGetFaceConfidence(detector, i) * 100 < float(options.confidence)) continue;
        const FaceBox& box = qvxGetFaceBoundingbox(detector)[i];
        const FaceLandmarks68& points = *qvxGetFaceLandmark(detector, &box);
        video::FaceRecord face{.roll = qvxGetFaceAngle(detector, i),
                               .box = {toFrame(box.x), toFrame(box.y), toFrame(box.w), toFrame(box.h)}};
        for (size_t j = 0; j < std::size(face.landmarks); ++j)
            face.landmarks[j] = {toFrame(points.x[j]), toFrame(points.y[j])};
        for (size_t j = 0; j < std::size(face.mesh); ++j)
            face.mesh[j] = {toFrame(float(meshes[i].x[j])), toFrame(float(meshes[i].y[j]))};
        result.faces.push_back(face);
        ++result.count;
    }
    return result;
}

void Tracker::report(Result result)
{
    const std::lock_guard lock(mutex_);
    results_.push_back(std::move(result));
    // There is one task for each waiting result.
    if (results_.size() > maxWaitingResults) return results_.pop_front();
    reporting_.post([this] {
        std::unique_lock lock(mutex_);
        const Result oldest = std::move(results_.front());
        results_.pop_front();
        lock.unlock();
        listener_(oldest.count, oldest.faces.empty() ? nullptr : oldest.faces.data());
    });
}

} // namespace vc::faces
