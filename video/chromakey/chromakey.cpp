#include "video/chromakey/chromakey.h"
#include "platform/log/log.h"
#include "platform/text/text.h"
#include "video/chromakey/depth.h"
#include "video/chromakey/keyer.h"
#include <algorithm>
#include <mutex>
#include <string_view>

using namespace vc::video;

class CQorvChromaKeyVideoProcessor {
public:
    CQorvChromaKeyVideoProcessor(int width, int height, const Frame& plate)
        : width(width), height(height),
          keyer_(width, height), setup_{.plate = std::make_shared<Plate>(plate, width, height)}
    {
    }

    KeySetup setup() const
    {
        const std::lock_guard lock(mutex_);
        return setup_;
    }
    void change(const auto& edit)
    {
        const std::lock_guard lock(mutex_);
        edit(setup_);
    }

    void process(const Frame& frame)
    try {
        copy(frame, keyer_.input());
        const Texels output = keyer_.key(setup()).output;
        copy(output, frame);
        setResult(output);
    } catch (const std::bad_alloc&) {
        VC_LOG(Warning, "Not enough memory for the chroma key");
        makeTransparent(frame); // the audience must not see the room
    }

    // The latest keyed frame, if there is one.
    void setResult(const Texels& result)
    {
        const std::lock_guard lock(resultMutex_);
        result_ = result;
    }
    void fetchResult(const Frame& into) const
    {
        const std::lock_guard lock(resultMutex_);
        if (result_.origin) copy(result_, into);
    }

    const int width, height;
    std::unique_ptr<DepthReporter> depth; // reads the results

private:
    Keyer keyer_;
    mutable std::mutex resultMutex_; // held while the result is read, so that its plane is not reused
    Texels result_;
    mutable std::mutex mutex_;
    KeySetup setup_;
};

namespace {

using Processor = CQorvChromaKeyVideoProcessor;

bool isPicture(const Frame* frame)
{
    return frame && frame->data && frame->width > 0 && frame->height > 0;
}

// `slot` selects the region within a KeySetup.
bool setRegion(Processor* processor, const Frame* mask, const auto& slot)
try {
    if (!processor || !isPicture(mask)) return false;
    auto region = std::make_shared<const Image>(imageOf(*mask, processor->width, processor->height));
    processor->change([&](KeySetup& setup) { std::invoke(slot, setup).swap(region); });
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

bool setPlate(Processor* processor, const Frame* picture, std::shared_ptr<const Plate> KeySetup::*slot)
try {
    if (!processor || !isPicture(picture)) return false;
    auto plate = std::make_shared<const Plate>(*picture, processor->width, processor->height);
    processor->change([&](KeySetup& setup) { (setup.*slot).swap(plate); });
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

constexpr std::string_view alwaysSupported[] = {"shadowStrength",
                                                "minH",
                                                "minS",
                                                "minV",
                                                "maxH",
                                                "maxS",
                                                "maxV",
                                                "colorPressRed",
                                                "backgroundRemoveLevel",
                                                "colorPressBlueGreen",
                                                "shadowSmooth",
                                                "smokeSmooth",
                                                "enableStaticProtection",
                                                "colorProtectionConfig",
                                                "shadowLayerType",
                                                "shadowLayerLinePosition",
                                                "shadowStrength2",
                                                "shadowSmooth2",
                                                "enableHueAdjustment"};
constexpr std::string_view supportedInFullMode[] = {
    "edgeSmoothLevel",           "shadowColorBlend",
    "shadowColorBlendRed",       "shadowColorBlendGreen",
    "shadowColorBlendBlue",      "edgeErosion",
    "colorSaturation",           "enableDynamicProtection",
    "dynamicProtectionStrength", "dynamicProtectionEdgeInhibition",
    "shadowColorBlend2",         "shadowColorBlendRed2",
    "shadowColorBlendGreen2",    "shadowColorBlendBlue2",
    "brillianceIntensity",       "edgeProtectionStrength",
    "edgeProtectionColorRed",    "edgeProtectionColorGreen",
    "edgeProtectionColorBlue"};
constexpr std::string_view neverSupported[] = {"edgeLightness", "isBlueScreen"};

} // namespace

Processor* qvxCreateChromaKeyVideoProcessor(int width, int height, const Frame* background, int)
try {
    return isPicture(background) && width > 0 && height > 0 ? new Processor(width, height, *background)
                                                            : nullptr;
} catch (const std::exception&) {
    return nullptr;
}

void qvxDeleteChromaKeyVideoProcessor(Processor* processor)
{
    delete processor;
}

bool qvxChromaKeyVideoProcessorProcess(Processor* processor, const Frame* frame)
{
    if (!processor || !isPicture(frame) || frame->width != processor->width ||
        frame->height != processor->height)
        return false;
    processor->process(*frame);
    return true;
}

bool qvxChromaKeyVideoProcessorClearBuffer(Processor* processor)
{
    if (processor) processor->setResult({});
    return processor;
}

bool qvxChromaKeyVideoProcessorSetConfig(Processor* processor, const ChromaKeyProcessorConfig* config)
{
    if (!processor || !config) return false;
    processor->change([&](KeySetup& setup) { setup.config = *config; });
    return true;
}

bool qvxChromaKeyVideoProcessorGetConfig(Processor* processor, ChromaKeyProcessorConfig* out)
{
    if (!processor || !out) return false;
    *out = processor->setup().config;
    return true;
}

bool qvxChromaKeyVideoProcessorGetDefaultConfig(ChromaKeyProcessorConfig* out)
{
    if (out) *out = {};
    return out;
}

bool qvxGetChromaKeyVideoProcessorSupport(bool highPerformance, const char* fieldName, bool* supported)
{
    if (!supported) return false;
    const auto isIn = [&](const auto& names) {
        return fieldName && std::ranges::count(names, fieldName) > 0;
    };
    *supported = isIn(alwaysSupported) || (!highPerformance && isIn(supportedInFullMode));
    return isIn(alwaysSupported) || isIn(supportedInFullMode) || isIn(neverSupported);
}

bool qvxChromaKeyVideoProcessorSetStaticProtectionRegion(Processor* processor, const Frame* mask)
{
    return setRegion(processor, mask, &KeySetup::staticRegion);
}

bool qvxChromaKeyVideoProcessorSetDynamicProtectionRegion(Processor* processor, const Frame* mask)
{
    return setRegion(processor, mask, &KeySetup::dynamicRegion);
}

bool qvxChromaKeyVideoProcessorSetColorProtectionRegion(Processor* processor, unsigned index,
                                                        const Frame* mask)
{
    return index < 5 &&
           setRegion(
               processor, mask, [&](KeySetup & setup) -> auto& { return setup.colourRegions[index]; });
}

bool qvxChromaKeyVideoProcessorSetBackground(Processor* processor, const Frame* picture)
{
    return setPlate(processor, picture, &KeySetup::plate);
}

bool qvxChromaKeyVideoProcessorSetBackgroundAdjustmentTexture(Processor* processor, const Frame* picture)
{
    return setPlate(processor, picture, &KeySetup::adjustedPlate);
}

bool qvxChromaKeyVideoProcessorLoadDepthModel(Processor* processor, const wchar_t* directory)
{
    // An empty folder would make the loader search the library path.
    if (!processor || !directory || !*directory) return false;
    if (!processor->depth)
        processor->depth = DepthReporter::load(
            vc::text::toUtf8(directory), frameOf(processor->setup().plate->planes().colour),
            [processor](const Frame& into) { processor->fetchResult(into); });
    return bool(processor->depth);
}

bool qvxChromaKeyVideoProcessorUnloadDepthModel(Processor* processor)
{
    if (processor) processor->depth.reset();
    return processor;
}

bool qvxChromaKeyVideoProcessorStartDepthInfoCallback(Processor* processor, QvxDepthInfoCallback callback,
                                                      long long userData, int intervalMs)
{
    if (!processor || !processor->depth || !callback) return false;
    processor->depth->start(callback, userData, std::chrono::milliseconds(intervalMs));
    return true;
}

bool qvxChromaKeyVideoProcessorStopDepthInfoCallback(Processor* processor)
{
    if (processor && processor->depth) processor->depth->stop();
    return processor;
}
