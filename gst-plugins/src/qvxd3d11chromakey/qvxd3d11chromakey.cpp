/*
qvxd3d11chromakey makes a green or blue screen transparent by comparing each frame with "origin-bg1", a
picture of the empty screen. Frames pass unchanged without that picture, or if it cannot be read.
Pictures are loaded beside the stream; the old one keys until then, and stays if the new one is bad. Until the
first one is loaded, frames pass unchanged, or are transparent if "hide-unkeyed" was set before the stream
started. After a change of size they are transparent if they were keyed before.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11chromakey origin-bg1=plate.png ! d3d11videosink
*/
#include "gst-plugins/src/videocommon/element.h"
#include "platform/log/log.h"
#include "platform/tasks/queue.h"
#include "video/chromakey/chromakey.h"
#include <filesystem>
#include <stb_image.h>
#include <utility>
using namespace vc::video;

namespace {

const Property properties[] = {
    {Label("origin-bg1", "Origin background 1", "Origin background 1"), Property::path},
    {Label("origin-bg2", "Origin background 2", "Origin background 2"), Property::path},
    {Label("uniforms", "ChromaKey uniform", "ChromaKey Uniform"), Property::structure},
    // One weight per pixel of the frame. It takes effect with the next "uniforms".
    {Label("foreground-mask", "Foreground mask", "Foreground mask"), Property::bytes},
    {Label("hide-unkeyed", "Hide unkeyed", "Start with transparent frames until the first one is keyed"),
     Property::flag},
};

using Config = ChromaKeyProcessorConfig;

constexpr std::pair<const char*, float Config::*> floatFields[] = {
    {"shadow-strength", &Config::shadowStrength},
    {"min-h", &Config::minH},
    {"min-s", &Config::minS},
    {"min-v", &Config::minV},
    {"max-h", &Config::maxH},
    {"max-s", &Config::maxS},
    {"max-v", &Config::maxV},
    {"color-press-red", &Config::colorPressRed},
    {"bg-remove-level", &Config::backgroundRemoveLevel},
    {"color-press-blue-green", &Config::colorPressBlueGreen},
    {"shadow-smooth", &Config::shadowSmooth},
    {"shadow-color-blend", &Config::shadowColorBlend},
    {"shadow-color-blend-red", &Config::shadowColorBlendRed},
    {"shadow-color-blend-green", &Config::shadowColorBlendGreen},
    {"shadow-color-blend-blue", &Config::shadowColorBlendBlue},
    {"edge-lightness", &Config::edgeLightness},
    {"edge-erosion", &Config::edgeErosion},
    {"color-saturation", &Config::colorSaturation},
    {"smoke-smooth", &Config::smokeSmooth},
    {"shadow-layer-line-position", &Config::shadowLayerLinePosition},
    {"shadow-strength2", &Config::shadowStrength2},
    {"shadow-smooth2", &Config::shadowSmooth2},
    {"shadow-color-blend2", &Config::shadowColorBlend2},
    {"shadow-color-blend-red2", &Config::shadowColorBlendRed2},
    {"shadow-color-blend-green2", &Config::shadowColorBlendGreen2},
    {"shadow-color-blend-blue2", &Config::shadowColorBlendBlue2},
    {"brilliance-intensity", &Config::brillianceIntensity},
    {"shadow-lower-bound", &Config::shadowLowerBound},
    {"shadow-upper-bound", &Config::shadowUpperBound},
    {"edge-protection-strength", &Config::edgeProtectionStrength},
    {"edge-protection-color-red", &Config::edgeProtectionColorRed},
    {"edge-protection-color-green", &Config::edgeProtectionColorGreen},
    {"edge-protection-color-blue", &Config::edgeProtectionColorBlue},
};
constexpr std::pair<const char*, int Config::*> intFields[] = {
    {"edge-smooth-level", &Config::edgeSmoothLevel},         {"blue-screen", &Config::isBlueScreen},
    {"high-performance", &Config::highPerformanceMode},      {"shadow-layer-type", &Config::shadowLayerType},
    {"enable-hue-adjustment", &Config::enableHueAdjustment},
};

Config configOf(const Settings& settings)
{
    Config config;
    for (const auto& [name, field] : floatFields) config.*field = float(settings.field("uniforms", name));
    for (const auto& [name, field] : intFields) config.*field = int(settings.field("uniforms", name));
    return config;
}

// Identifies a plate. A new capture may be saved under the old name, hence the time.
struct PlateFile {
    std::string path;
    std::filesystem::file_time_type written;
    bool operator==(const PlateFile&) const = default;

    static PlateFile at(const std::string& path)
    {
        std::error_code missing;
        return {path, std::filesystem::last_write_time(path, missing)};
    }

    // Calls use(frame) if the file can be decoded.
    void decode(const auto& use) const
    {
        if (path.empty()) return;
        int width, height, channels;
        const std::unique_ptr<stbi_uc, void (*)(void*)> pixels(
            stbi_load(path.c_str(), &width, &height, &channels, 4), stbi_image_free);
        if (pixels)
            use(Frame{pixels.get(), width * 4L, width, height, Format::rgba});
        else
            VC_LOG(Warning, "Cannot read the chroma key's background picture %s", path.c_str());
    }
};

using Plates = std::array<PlateFile, 2>;
using Processor = std::shared_ptr<CQorvChromaKeyVideoProcessor>;

// Decodes the plates and builds the processor on a thread of its own, because that takes several frame times.
class Loader {
public:
    // Replaces a request that has not begun. A processor of the same size is kept and gets the new plates.
    void request(Size size, const Plates& plates)
    {
        thread_.cancel();
        const std::lock_guard lock(mutex_);
        thread_.post([=, this, request = ++requested_] { load(size, plates, request); });
    }

    // Whether the last request is still to be done.
    bool isLoading() const
    {
        const std::lock_guard lock(mutex_);
        return loaded_ != requested_;
    }

    // Null until one of this size is ready.
    Processor processor(Size size) const
    {
        const std::lock_guard lock(mutex_);
        return size == size_ ? processor_ : nullptr;
    }

    void clear()
    {
        thread_.cancel();
        thread_.waitForRunning();
        publish({}, nullptr, requested_);
    }

private:
    void load(Size size, const Plates& plates, int request)
    {
        Processor next = plates[0].path.empty() ? nullptr : processor(size);
        plates[0].decode([&](const Frame& plate) {
            if (next)
                qvxChromaKeyVideoProcessorSetBackground(next.get(), &plate);
            else
                next.reset(qvxCreateChromaKeyVideoProcessor(size.width, size.height, &plate, 0),
                           qvxDeleteChromaKeyVideoProcessor);
        });
        if (next)
            plates[1].decode([&](const Frame& plate) {
                qvxChromaKeyVideoProcessorSetBackgroundAdjustmentTexture(next.get(), &plate);
            });
        publish(size, std::move(next), request);
    }

    void publish(Size size, Processor processor, int request)
    {
        const std::lock_guard lock(mutex_);
        loaded_ = request;
        size_ = size;
        processor_.swap(processor);
    }

    mutable std::mutex mutex_;
    Size size_;
    Processor processor_;
    int requested_ = 0, loaded_ = 0; // numbers of requests
    vc::tasks::Queue thread_;        // last: it stops first
};

class ChromaKey : public Effect {
public:
    void assigned(std::string_view name, const Settings& settings) override
    {
        if (name != "uniforms") return;
        const std::lock_guard lock(mutex_);
        committed_ = std::make_shared<const Settings>(settings);
    }

    void stop() override
    {
        processor_.reset();
        loader_.clear();
        size_ = {};
    }

    void update(const Settings& settings) override
    {
        const Plates plates{PlateFile::at(settings.text("origin-bg1")),
                            PlateFile::at(settings.text("origin-bg2"))};
        if (std::exchange(plates_, plates) != plates) isRequested_ = false;
        if (size_ == Size()) hidesUnkeyed_ = settings.number("hide-unkeyed") != 0;
    }

    void process(const Frame& frame, const Frame&, GstBuffer*) override
    {
        const Size size{frame.width, frame.height};
        if (std::exchange(size_, size) != size) {
            if (processor_) hidesUnkeyed_ = true;
            isRequested_ = false;
        }
        if (!std::exchange(isRequested_, true)) loader_.request(size, plates_);
        // Asked for before the processor, which may be ready by then.
        const bool isHidden = hidesUnkeyed_ && !plates_[0].path.empty() && loader_.isLoading();
        if (const Processor ready = loader_.processor(size); ready != processor_) {
            processor_ = ready;
            applied_.reset();
        }
        if (!processor_) {
            if (isHidden) makeTransparent(frame);
            return;
        }
        configure();
        qvxChromaKeyVideoProcessorProcess(processor_.get(), &frame);
    }

private:
    void configure()
    {
        std::unique_lock lock(mutex_);
        const auto wanted = committed_;
        lock.unlock();
        if (wanted == applied_) return;
        const auto mask = wanted->bytes("foreground-mask");
        if (!applied_ || !std::ranges::equal(mask, applied_->bytes("foreground-mask")))
            masked_ = setMask(mask);
        Config config = configOf(*wanted);
        config.enableStaticProtection = masked_;
        qvxChromaKeyVideoProcessorSetConfig(processor_.get(), &config);
        applied_ = wanted;
    }

    bool setMask(std::span<const uint8_t> weights)
    {
        if (weights.size() != size_t(size_.width) * size_.height) return false;
        std::vector<uint32_t> grey(weights.size());
        std::ranges::transform(weights, grey.begin(), [](uint8_t weight) { return weight * 0x01010101u; });
        const Frame mask{reinterpret_cast<uint8_t*>(grey.data()), size_.width * 4L, size_.width,
                         size_.height};
        return qvxChromaKeyVideoProcessorSetStaticProtectionRegion(processor_.get(), &mask);
    }

    std::mutex mutex_;
    std::shared_ptr<const Settings> committed_; // as of the last "uniforms"; guarded by the mutex

    Loader loader_;
    Processor processor_;
    Plates plates_;
    Size size_; // of the last frame
    bool hidesUnkeyed_ = false;
    bool isRequested_ = false; // a processor for this size and these plates
    std::shared_ptr<const Settings> applied_;
    bool masked_ = false;
};

const Description element = {"qvxd3d11chromakey",
                             "GstQvxD3D11ChromaKey",
                             "QvxD3D11ChromaKey",
                             "Chroma Key",
                             properties,
                             make<ChromaKey>,
                             true};

} // namespace

VC_ELEMENT_PLUGIN(qvxd3d11chromakey, "Quorvane D3D11 Chroma Key", element)
