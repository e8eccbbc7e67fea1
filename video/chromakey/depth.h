// Reports the distance of the keyed subject, with an outside depth-estimation library. That library exports:
//
//     bool qvxInitDepthAnything(void** model, const char* modelPath, int height, int width);
//     bool qvxDepthAnythingPredict(void* model, const Frame* picture, const QvxDepthMap** depth);
//     void qvxDeleteDepthAnything(void* model);
//
// A map belongs to the model and is valid until its next prediction. One caller at a time.
#pragma once
#include "platform/tasks/queue.h"
#include "video/chromakey/chromakey.h"
#include <filesystem>

namespace vc::video {

class DepthReporter {
public:
    // Writes the latest keyed frame, if there is one. Called on the report thread.
    using Source = std::function<void(const Frame& into)>;

    // Returns null if the library or the model cannot be used. The library stays loaded.
    static std::unique_ptr<DepthReporter> load(const std::filesystem::path& folder, const Frame& plate,
                                               Source source);

    void start(QvxDepthInfoCallback callback, long long userData, std::chrono::milliseconds interval);
    void stop() { thread_.reset(); }

private:
    const QvxDepthMap* predict(const Frame& picture) const;
    void report(QvxDepthInfoCallback callback, long long userData) const;

    std::shared_ptr<void> model_;
    bool (*predict_)(void*, const Frame*, const QvxDepthMap**) = nullptr;
    Source source_;
    int width_ = 0, height_ = 0, mapWidth_ = 0, mapHeight_ = 0;
    std::unique_ptr<tasks::Queue> thread_; // last: it stops first
};

} // namespace vc::video
