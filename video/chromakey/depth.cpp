#include "video/chromakey/depth.h"
#include <algorithm>
#include <dlfcn.h>
#include <vector>

namespace vc::video {

std::unique_ptr<DepthReporter> DepthReporter::load(const std::filesystem::path& folder, const Frame& plate,
                                                   Source source)
{
    void* const library = dlopen((folder / "QvxDepthAnything.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) return nullptr;
    auto made = std::make_unique<DepthReporter>();
    const auto init =
        reinterpret_cast<bool (*)(void**, const char*, int, int)>(dlsym(library, "qvxInitDepthAnything"));
    const auto destroy = reinterpret_cast<void (*)(void*)>(dlsym(library, "qvxDeleteDepthAnything"));
    made->predict_ = reinterpret_cast<decltype(predict_)>(dlsym(library, "qvxDepthAnythingPredict"));
    void* model = nullptr;
    if (!init || !destroy || !made->predict_ ||
        !init(&model, (folder / "models/vits.pt").c_str(), plate.height, plate.width))
        return nullptr;
    made->model_.reset(model, destroy);

    const QvxDepthMap* const map = made->predict(plate);
    if (!map) return nullptr;
    made->source_ = std::move(source);
    made->width_ = plate.width;
    made->height_ = plate.height;
    made->mapWidth_ = map->width;
    made->mapHeight_ = map->height;
    return made;
}

const QvxDepthMap* DepthReporter::predict(const Frame& picture) const
{
    const QvxDepthMap* map = nullptr;
    return predict_(model_.get(), &picture, &map) && map && map->values ? map : nullptr;
}

void DepthReporter::start(QvxDepthInfoCallback callback, long long userData,
                          std::chrono::milliseconds interval)
{
    stop();
    thread_ = std::make_unique<tasks::Queue>();
    thread_->post([=, this, thread = thread_.get()] {
        do report(callback, userData);
        while (thread->sleepUntil(tasks::Queue::Clock::now() + interval));
    });
}

void DepthReporter::report(QvxDepthInfoCallback callback, long long userData) const
{
    std::vector<uint32_t> pixels(size_t(width_) * height_);
    const Frame keyed{reinterpret_cast<uint8_t*>(pixels.data()), width_ * 4L, width_, height_};
    source_(keyed);
    const QvxDepthMap* const map = predict(keyed);
    if (!map || map->width != mapWidth_ || map->height != mapHeight_) return;

    const auto isSubject = [](uint32_t pixel) { return pixel >> 24 > 127; };
    long percents = 0, count = 0;
    for (long y = 0; y < map->height; ++y)
        for (long x = 0; x < map->width; ++x) {
            if (!isSubject(keyed.row(int(y * height_ / map->height))[x * width_ / map->width])) continue;
            percents += long(map->values[y * map->width + x] * 100);
            ++count;
        }
    const float ratio = float(std::ranges::count_if(pixels, isSubject)) / float(pixels.size());
    callback(map, 100 - int(count ? percents / count : 0), ratio, userData);
}

} // namespace vc::video
