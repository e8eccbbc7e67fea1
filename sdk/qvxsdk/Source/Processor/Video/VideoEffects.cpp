#include "qvxsdk/Source/Processor/Video/VideoEffects.h"
#include "platform/gst/path.h"
#include "platform/gst/ptr.h"
#include "platform/text/text.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Processor/Video/StickerEffectCfgParser.h"

namespace QVXSDK::Source::Processor::Video {
namespace {

using Graph::QvxFlipMethod;

GstElement* make(const std::string& factory)
{
    return factory.empty() ? nullptr : GstHelper::createElement(factory.c_str());
}

template <std::string (*getName)(Graph::QvxGraphicsAPI)>
GstElement* createNamed(const EffectPlace& place, const QvxVideoProcessor&)
{
    return make(getName(place.api));
}

void setStructure(GstElement* element, GstStructure* values)
{
    g_object_set(element, "uniforms", values, nullptr);
    gst_structure_free(values);
}

void setFloat(GstStructure* structure, const char* name, double value)
{
    gst_structure_set(structure, name, G_TYPE_FLOAT, value, nullptr);
}

// --- Noise reduction, blur, super resolution --------------------------------------------------------------

void applyNL2DNR(GstElement* element, const EffectPlace&, const QvxVideoProcessor& values)
{
    const auto& noise = static_cast<const QvxVideoNL2DNRProcessor&>(values);
    g_object_set(element, "sharpness-strength", noise.sharpnessStrength, "luma-nr-threshold",
                 noise.lumaNRThreshold, "luma-nr-strength", noise.lumaNRStrength, "non-local-mean-radius",
                 noise.nonLocalMeanRadius, "non-local-mean-weight", noise.nonLocalMeanWeight, nullptr);
}

void applyBlur(GstElement* element, const EffectPlace&, const QvxVideoProcessor& values)
{
    g_object_set(element, "blur-strength", static_cast<const QvxVideoBlurProcessor&>(values).strength,
                 nullptr);
}

// The size is fixed for the element's lifetime.
GstElement* createSuperResolution(const EffectPlace&, const QvxVideoProcessor& values)
{
    const auto& resolution = static_cast<const QvxSuperResolutionVideoProcessor&>(values);
    GstElement* const element = make("qvxd3d11vsr");
    if (element)
        g_object_set(element, "output-width", guint(resolution.outputWidth), "output-height",
                     guint(resolution.outputHeight), nullptr);
    return element;
}

void applySuperResolution(GstElement* element, const EffectPlace&, const QvxVideoProcessor& values)
{
    g_object_set(element, "quality-level",
                 guint(static_cast<const QvxSuperResolutionVideoProcessor&>(values).qualityLevel), nullptr);
}

// --- Face stickers -----------------------------------------------------------------------------------------

// The path that an element shows.
constexpr const char* shownKey = "sticker-file";

GstElement* createFaceSticker(const EffectPlace& place, const QvxVideoProcessor&)
{
    GstElement* const element = make(GstHelper::getBeautyFaceName(place.api));
    if (element) setStickerFlip(element, place.flip);
    return element;
}

// The element remembers the path that it shows, so a change to another effect does not restart the sticker.
void setSticker(GstElement* element, const EffectPlace&, const QvxVideoProcessor& values)
{
    constexpr int id = 0;
    const std::string path =
        vc::text::toUtf8(static_cast<const QvxVideoFaceStickerProcessor&>(values).stickerFile.getString());
    const auto* const shown = static_cast<const char*>(g_object_get_data(G_OBJECT(element), shownKey));
    if (shown && path == shown) return;
    g_object_set_data(G_OBJECT(element), shownKey, nullptr); // a sticker that fails to load is tried again

    g_object_set(element, "remove-effect", id, nullptr);
    StickerEffectCfgParser::Effects parts;
    if (StickerEffectCfgParser::getParsedStructure(id, vc::text::toWide(path), parts) != SUCCESS ||
        parts.empty())
        return;
    for (const auto& part : parts) g_object_set(element, "effect-cfg", part.get(), nullptr);
    g_object_set_data_full(G_OBJECT(element), shownKey, g_strdup(path.c_str()), g_free);
}

// --- Perspective -------------------------------------------------------------------------------------------

void applyPerspective(GstElement* element, const EffectPlace& place, const QvxVideoProcessor& values)
{
    const auto& perspective = static_cast<const QvxVideoPerspectiveTransformProcessor&>(values);
    const auto& from = perspective.sourceRect;
    const double width = place.size.mWidth, height = place.size.mHeight;
    GstStructure* const uniforms = gst_structure_new_empty("uniforms");
    setFloat(uniforms, "width", width);
    setFloat(uniforms, "height", height);
    const Matrix matrix = getPerspective(perspective);
    for (int i = 0; i < 9; ++i) {
        const char name[] = {'m', char('0' + i / 3), char('0' + i % 3), 0};
        setFloat(uniforms, name, matrix[i]);
    }
    setFloat(uniforms, "x0", from.x / width);
    setFloat(uniforms, "y0", from.y / height);
    setFloat(uniforms, "x1", (from.x + from.width) / width);
    setFloat(uniforms, "y1", (from.y + from.height) / height);
    setStructure(element, uniforms);
}

// --- Chroma key: the key, and behind it what appears in the place of the background ------------------------

using Key = QvxVideoChromaKeyBGRMProcessor;

constexpr struct {
    const char* name;
    float Key::*value;
} keyFloats[] = {
    {"min-h", &Key::minHue},
    {"min-s", &Key::minSaturation},
    {"min-v", &Key::minValue},
    {"max-h", &Key::maxHue},
    {"max-s", &Key::maxSaturation},
    {"max-v", &Key::maxValue},
    {"color-press-red", &Key::colorPressRed},
    {"bg-remove-level", &Key::backgroundRemovalLevel},
    {"color-press-blue-green", &Key::colorPressBlueGreen},
    {"shadow-smooth", &Key::shadowSmooth},
    {"shadow-strength", &Key::shadowStrength},
    {"shadow-color-blend", &Key::shadowColorBlend},
    {"edge-erosion", &Key::edgeErosion},
    {"edge-lightness", &Key::edgeLightness},
    {"color-saturation", &Key::colorSaturation},
    {"smoke-smooth", &Key::smokeSmooth},
    {"shadow-layer-line-position", &Key::shadowLayerLinePosition},
    {"shadow-smooth2", &Key::shadowSmooth2},
    {"shadow-strength2", &Key::shadowStrength2},
    {"shadow-color-blend2", &Key::shadowColorBlend2},
    {"brilliance-intensity", &Key::brillianceIntensity},
    {"shadow-lower-bound", &Key::shadowLowerBound},
    {"shadow-upper-bound", &Key::shadowUpperBound},
    {"edge-protection-strength", &Key::edgeProtectionStrength},
};

constexpr struct {
    const char* name;
    int (*value)(const Key&);
} keyInts[] = {
    {"edge-smooth-level", [](const Key& key) { return key.edgeSmoothLevel; }},
    {"blue-screen", [](const Key& key) { return int(key.blueScreen); }},
    {"high-performance", [](const Key& key) { return int(key.highPerformance); }},
    {"shadow-layer-type", [](const Key& key) { return key.shadowLayerType; }},
    {"enable-hue-adjustment", [](const Key& key) { return int(key.enableHueAdjustment); }},
};

constexpr struct {
    const char *red, *green, *blue;
    QvxColor Key::*value;
} keyColours[] = {
    {"shadow-color-blend-red", "shadow-color-blend-green", "shadow-color-blend-blue", &Key::shadowColor},
    {"shadow-color-blend-red2", "shadow-color-blend-green2", "shadow-color-blend-blue2", &Key::shadowColor2},
    {"edge-protection-color-red", "edge-protection-color-green", "edge-protection-color-blue",
     &Key::edgeProtectionColor},
};

GstElement* createChromaKey(const EffectPlace& place, const QvxVideoProcessor& values)
{
    GstElement* const key = GstHelper::createElement("qvxd3d11chromakey", "key");
    const std::string name = GstHelper::getTransformationName(place.api);
    GstElement* const backdrop =
        key && !name.empty() ? GstHelper::createElement(name.c_str(), "backdrop") : nullptr;
    if (!backdrop) {
        if (key) gst_object_unref(key);
        return nullptr;
    }
    g_object_set(key, "hide-unkeyed", place.isStarting || static_cast<const Key&>(values).hideUnkeyed,
                 nullptr);
    g_object_set(backdrop, "width", place.size.mWidth, "height", place.size.mHeight, nullptr);
    GstElement* const bin = gst_bin_new(nullptr);
    gst_bin_add_many(GST_BIN(bin), key, backdrop, nullptr);
    gst_element_link(key, backdrop);
    addGhostPad(bin, key, "sink");
    addGhostPad(bin, backdrop, "src");
    return bin;
}

void setMask(GstElement* key, const QvxResolution& size, const Key& values)
{
    QvxImageFormat format = IMAGE_FORMAT_NONE;
    std::uint64_t length = 0;
    const char* const mask = values.foregroundMask.getData(format, length);
    const gsize wanted = gsize(size.mWidth) * size.mHeight;
    const bool fits = values.useForegroundMask && mask && format == IMAGE_FORMAT_GRAY8 &&
                      values.foregroundMask.getSize() == size && length >= wanted;
    const GstPtr<GBytes> bytes(fits ? g_bytes_new(mask, wanted) : nullptr);
    g_object_set(key, "foreground-mask", bytes.get(), nullptr);
}

void setPath(GstElement* key, const char* property, const QvxU16String& path)
{
    if (path.isEmpty()) return; // the previous one stays in effect
    g_object_set(key, property, vc::variantFromPath(path.getString()), nullptr);
}

void applyChromaKey(GstElement* bin, const EffectPlace& place, const QvxVideoProcessor& values)
{
    const auto& wanted = static_cast<const Key&>(values);
    const GstPtr<GstElement> key(gst_bin_get_by_name(GST_BIN(bin), "key"));
    setPath(key.get(), "origin-bg1", wanted.originBackground1Path);
    setPath(key.get(), "origin-bg2", wanted.originBackground2Path);
    setMask(key.get(), place.size, wanted); // applied with the next "uniforms"

    GstStructure* const uniforms = gst_structure_new_empty("uniforms");
    for (const auto& [name, value] : keyFloats) setFloat(uniforms, name, wanted.*value);
    for (const auto& [name, value] : keyInts)
        gst_structure_set(uniforms, name, G_TYPE_INT, value(wanted), nullptr);
    for (const auto& colour : keyColours) {
        setFloat(uniforms, colour.red, (wanted.*colour.value).mRed / 255.);
        setFloat(uniforms, colour.green, (wanted.*colour.value).mGreen / 255.);
        setFloat(uniforms, colour.blue, (wanted.*colour.value).mBlue / 255.);
    }
    setStructure(key.get(), uniforms);

    const GstPtr<GstElement> backdrop(gst_bin_get_by_name(GST_BIN(bin), "backdrop"));
    GstHelper::setMixerBackground(backdrop.get(), wanted.background);
}

constexpr Effect effects[] = {
    {ATANR, createNamed<GstHelper::getATANRName>, nullptr},
    {NL2DNR, createNamed<GstHelper::getNL2DNRName>, applyNL2DNR},
    {CHROMA_KEY_BGRM, createChromaKey, applyChromaKey},
    {FACE_STICKER, createFaceSticker, setSticker},
    {BLUR, createNamed<GstHelper::getBlurName>, applyBlur},
    {SUPER_RESOLUTION, createSuperResolution, applySuperResolution},
    {PERSPECTIVE_TRANSFORM, createNamed<GstHelper::getPerspectiveTransformName>, applyPerspective},
};

} // namespace

std::span<const Effect> videoEffects()
{
    return effects;
}

void setStickerFlip(GstElement* sticker, QvxFlipMethod flip)
{
    const bool upright = flip == Graph::FLIP_METHOD_NONE || flip == Graph::FLIP_METHOD_ROTATE_180 ||
                         flip == Graph::FLIP_METHOD_HORIZONTAL || flip == Graph::FLIP_METHOD_VERTICAL;
    g_object_set(sticker, "rotate-90-270", !upright, nullptr);
}

bool hasSticker(GstElement* sticker)
{
    return g_object_get_data(G_OBJECT(sticker), shownKey);
}

// Map the rectangle to the unit square first, which has a closed-form solution.
Matrix getPerspective(const QvxVideoPerspectiveTransformProcessor& values)
{
    const auto &a = values.topLeft, &b = values.topRight, &c = values.bottomRight, &d = values.bottomLeft;
    const double bx = b.x - c.x, by = b.y - c.y, dx = d.x - c.x, dy = d.y - c.y;
    const double sx = a.x - b.x + c.x - d.x, sy = a.y - b.y + c.y - d.y, size = bx * dy - dx * by;
    const auto& from = values.sourceRect;
    if (size == 0 || !from.width || !from.height) return {1, 0, 0, 0, 1, 0, 0, 0, 1}; // degenerate: identity
    const double g = (sx * dy - dx * sy) / size, h = (bx * sy - sx * by) / size;
    const double rows[3][3] = {{b.x - a.x + g * b.x, d.x - a.x + h * d.x, double(a.x)},
                               {b.y - a.y + g * b.y, d.y - a.y + h * d.y, double(a.y)},
                               {g, h, 1}};
    Matrix matrix;
    for (int i = 0; i < 3; ++i) {
        matrix[i * 3] = rows[i][0] / from.width;
        matrix[i * 3 + 1] = rows[i][1] / from.height;
        matrix[i * 3 + 2] = rows[i][2] - matrix[i * 3] * from.x - matrix[i * 3 + 1] * from.y;
    }
    const double last = matrix[8];
    if (last != 0)
        for (double& value : matrix) value /= last;
    return matrix;
}

} // namespace QVXSDK::Source::Processor::Video
