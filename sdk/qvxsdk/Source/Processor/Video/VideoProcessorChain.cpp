#include "qvxsdk/Source/Processor/Video/VideoProcessorChain.h"
#include "platform/gst/ptr.h"
#include "platform/text/text.h"
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Processor/Video/VideoEffects.h"
#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <mutex>

using namespace std::chrono_literals;

namespace QVXSDK::Source::Processor::Video {
namespace {

const char logTag[] = "VideoProcessorChain";
constexpr auto frameLimit = 2s;

// One for each row of videoEffects().
struct Slot {
    GstElement* element = nullptr; // of the pipeline
    bool failed = false;           // logged and reported once, until the effect is disabled
};

using Header = std::array<unsigned char, 54>;

// 24 bits per pixel, bottom-up: GStreamer does not read top-down bitmaps.
Header describeBitmap(int width, int height, std::size_t bytes)
{
    Header header{'B', 'M'};
    const auto put = [&](std::size_t at, std::uint32_t value) {
        for (int i = 0; i < 4; ++i) header[at + i] = static_cast<unsigned char>(value >> 8 * i);
    };
    constexpr std::uint32_t planesAndBits = 1 | 24 << 16;
    put(2, std::uint32_t(header.size() + bytes));
    put(10, header.size());
    put(14, 40);
    put(18, std::uint32_t(width));
    put(22, std::uint32_t(height));
    put(26, planesAndBits);
    return header;
}

// Writes a temporary file and renames it, so that the old one is only replaced by a complete one.
QvxResult writeBitmap(const std::filesystem::path& path, GstSample* sample)
{
    int width = 0, height = 0;
    const GstStructure* const caps = gst_caps_get_structure(gst_sample_get_caps(sample), 0);
    GstMapInfo pixels;
    if (!gst_structure_get_int(caps, "width", &width) || !gst_structure_get_int(caps, "height", &height) ||
        !gst_buffer_map(gst_sample_get_buffer(sample), &pixels, GST_MAP_READ))
        return OPERATION_FAILED;
    const Header header = describeBitmap(width, height, pixels.size);
    const std::filesystem::path beside = path.string() + ".part";
    std::ofstream file(beside, std::ios::binary);
    file.write(reinterpret_cast<const char*>(header.data()), header.size());
    const std::size_t row = pixels.size / std::size_t(height);
    for (int y = height - 1; y >= 0; --y)
        file.write(reinterpret_cast<const char*>(pixels.data) + row * std::size_t(y), std::streamsize(row));
    file.close();
    gst_buffer_unmap(gst_sample_get_buffer(sample), &pixels);
    std::error_code error;
    if (file) std::filesystem::rename(beside, path, error);
    if (file && !error) return SUCCESS;
    std::filesystem::remove(beside, error);
    return INVALID_FILE;
}

QvxResult saveNextFrame(GstPad* pad, Graph::QvxGraphicsAPI api, const std::filesystem::path& path)
{
    const GstPtr<GstSample> frame(DataFlow::waitForFrame(pad, frameLimit));
    const GstPtr<GstSample> converted(frame ? GstHelper::downloadSample(frame.get(), VIDEO_FORMAT_BGR, api)
                                            : nullptr);
    const QvxResult result = converted ? writeBitmap(path, converted.get()) : OPERATION_FAILED;
    if (result != SUCCESS) QVX_LOG_AS("saveMattingBackground", WARNING, "No picture was written.");
    return result;
}

} // namespace

struct VideoProcessorChain::State {
    QvxVideoProcessorParam param;
    EffectPlace place;
    GstElement* input = nullptr; // the element before the effects; null until the pipeline is built

    mutable std::mutex lock; // guards the elements: landmarks come from another thread
    std::vector<Slot> slots{videoEffects().size()};

    GstElement* find(QvxVideoProcessorType type) const
    {
        for (std::size_t i = 0; i < slots.size(); ++i)
            if (videoEffects()[i].type == type) return slots[i].element;
        return nullptr;
    }

    // Applies its values before the first frame. `add` inserts it into the pipeline or returns false.
    template <class Add>
    void switchOn(std::size_t row, GstElement* previous, Add add)
    {
        const Effect& effect = videoEffects()[row];
        Slot& slot = slots[row];
        if (slot.failed) return;
        GstElement* const element = effect.create(place, *param.getProcessor(effect.type));
        if (element) apply(row, element);
        if (element && add(previous, element)) slot.element = element;
        if (slot.element) return;
        slot.failed = true;
        QVX_LOG_AS("update", WARNING, "Effect %d is left out.", effect.type);
    }

    void apply(std::size_t row, GstElement* element)
    {
        const Effect& effect = videoEffects()[row];
        const QvxVideoProcessor& values = *param.getProcessor(effect.type);
        const bool isSticker = effect.type == FACE_STICKER;
        // An invalid sticker is applied too: it takes the previous one away.
        if (effect.apply && (values.isValid() || isSticker)) effect.apply(element, place, values);
        slots[row].failed = isSticker && !hasSticker(element);
    }
};

VideoProcessorChain::VideoProcessorChain(const QvxVideoProcessorParam& param, const QvxResolution& size,
                                         Graph::QvxGraphicsAPI api)
    : mState(new State{param, {size, api, Graph::FLIP_METHOD_NONE}})
{
}

VideoProcessorChain::~VideoProcessorChain() = default;

void VideoProcessorChain::build(Chain& chain)
{
    State& state = *mState;
    std::lock_guard guard(state.lock);
    state.input = chain.last();
    state.slots.assign(state.slots.size(), {});
    const auto add = [&](GstElement* previous, GstElement* element) {
        const GstPtr<GstObject> bin(gst_object_get_parent(GST_OBJECT(previous)));
        return gst_bin_add(GST_BIN(bin.get()), element) && chain.link(element);
    };
    state.place.isStarting = true;
    for (std::size_t row = 0; row < state.slots.size(); ++row)
        if (state.param.isProcessorEnabled(videoEffects()[row].type)) state.switchOn(row, chain.last(), add);
    state.place.isStarting = false;
}

void VideoProcessorChain::release()
{
    std::lock_guard guard(mState->lock);
    mState->input = nullptr;
    mState->slots.assign(mState->slots.size(), {});
}

QvxResult VideoProcessorChain::update(const QvxVideoProcessorParam& param)
{
    State& state = *mState;
    std::lock_guard guard(state.lock);
    state.param = param;
    if (!state.input) return SUCCESS;
    QvxResult result = SUCCESS;
    GstElement* previous = state.input;
    for (std::size_t row = 0; row < state.slots.size(); ++row) {
        Slot& slot = state.slots[row];
        if (!param.isProcessorEnabled(videoEffects()[row].type)) {
            // If it cannot be removed now, it stays until the next update.
            if (slot.element && !GstHelper::removeElement(slot.element))
                previous = slot.element;
            else
                slot = {};
            continue;
        }
        const bool hadFailed = slot.failed;
        if (slot.element)
            state.apply(row, slot.element);
        else
            state.switchOn(row, previous, GstHelper::insertElement);
        if (slot.element) previous = slot.element;
        if (slot.failed && !hadFailed) result = OPERATION_FAILED;
    }
    return result;
}

QvxVideoProcessorParam VideoProcessorChain::getParam() const
{
    return mState->param;
}

void VideoProcessorChain::setFlipMethod(Graph::QvxFlipMethod flip)
{
    std::lock_guard guard(mState->lock);
    mState->place.flip = flip;
    if (GstElement* const sticker = mState->find(FACE_STICKER)) setStickerFlip(sticker, flip);
}

// The element copies the faces. They are dropped while effects are being switched, which needs the stream to
// flow.
void VideoProcessorChain::setFaceLandmarkInfo(int count, const void* faces)
{
    const std::unique_lock guard(mState->lock, std::try_to_lock);
    GstElement* const sticker = guard ? mState->find(FACE_STICKER) : nullptr;
    if (!sticker) return;
    const GstPtr<GstStructure> info(gst_structure_new("facelandmark", "number", G_TYPE_INT, count, "info",
                                                      G_TYPE_POINTER, faces, nullptr));
    g_object_set(sticker, "face-landmark-info", info.get(), nullptr);
}

Unlocked VideoProcessorChain::saveMattingBackground(const wchar_t* path) const
{
    std::lock_guard guard(mState->lock);
    GstElement* const cleaned = mState->find(NL2DNR);
    GstElement* const element = cleaned ? cleaned : mState->input;
    if (!path || !*path) return [] { return INVALID_FILE; };
    if (!element) return [] { return OPERATION_FAILED; };
    const std::shared_ptr<GstPad> pad(gst_element_get_static_pad(element, "src"), gst_object_unref);
    return [pad, api = mState->place.api, file = std::filesystem::path(vc::text::toUtf8(path))] {
        return saveNextFrame(pad.get(), api, file);
    };
}

} // namespace QVXSDK::Source::Processor::Video
