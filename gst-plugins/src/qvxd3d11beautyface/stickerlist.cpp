#include "stickerlist.h"
#include "helpers/datafile/datafile.h"
#include "platform/gst/path.h"
#include "platform/log/log.h"

namespace vc::video {
namespace {

StickerDescription describe(const GstStructure* effect)
{
    const auto integer = [&](const std::string& name) {
        int value;
        return gst_structure_get_int(effect, name.c_str(), &value) ? std::optional(value) : std::nullopt;
    };
    const auto origin = [&](const char* name) {
        const char* const text = gst_structure_get_string(effect, name);
        return text ? std::optional(Origin::parse(text)) : std::nullopt;
    };
    const auto axis = [&](const std::string& edge, const std::string& size) {
        return StickerDescription::Axis{.offset = integer("position/" + edge).value_or(0),
                                        .size = integer("position/" + size).value_or(0),
                                        .reference = integer("ref-" + size).value_or(0),
                                        .range = integer("position/" + edge + "-range"),
                                        .target = integer("animation/" + edge)};
    };
    gboolean repeat = FALSE;
    gst_structure_get_boolean(effect, "repeat", &repeat);
    return {.id = integer("id").value_or(0),
            .onFaces = g_strcmp0(gst_structure_get_string(effect, "type"), "face") == 0,
            .repeat = repeat != FALSE,
            .faceWidth = integer("flm0-16").value_or(0),
            .milliseconds = integer("time").value_or(0),
            .origin = origin("position/origin").value_or(Origin()),
            .targetOrigin = origin("animation/origin"),
            .x = axis("left", "width"),
            .y = axis("top", "height")};
}

GVariant* variantOf(const GstStructure* effect, const char* name)
{
    const GValue* const value = gst_structure_get_value(effect, name);
    return value && G_VALUE_HOLDS_VARIANT(value) ? g_value_get_variant(value) : nullptr;
}

Animation load(const std::string& path, const std::string& passphrase)
{
    auto bytes = datafile::read(path);
    if (!bytes) throw std::runtime_error("the file cannot be read");
    if (!passphrase.empty()) bytes = datafile::decrypt(*bytes, passphrase);
    if (!bytes) throw std::runtime_error("the file cannot be decrypted");
    return decodePng(*bytes);
}

} // namespace

void StickerList::add(const GstStructure* effect)
{
    GVariant* const key = variantOf(effect, "decrypt-key");
    const bool encrypted = key && g_variant_is_of_type(key, G_VARIANT_TYPE_BYTESTRING);
    worker_.post([this, description = describe(effect), path = pathFromVariant(variantOf(effect, "file")),
                  passphrase = std::string(encrypted ? g_variant_get_bytestring(key) : "")] {
        try {
            auto sticker = std::make_shared<Sticker>(description, load(path, passphrase));
            const std::lock_guard lock(mutex_);
            stickers_.push_back(std::move(sticker));
        } catch (const std::exception& error) {
            VC_LOG(Warning, "The sticker image \"%s\" is left out: %s", path.c_str(), error.what());
        }
    });
}

void StickerList::remove(int id)
{
    worker_.post([this, id] {
        const auto keptUntilUnlocked = snapshot(); // freeing a long animation takes time
        const std::lock_guard lock(mutex_);
        std::erase_if(stickers_, [&](const auto& sticker) { return sticker->id() == id; });
    });
}

void StickerList::clear()
{
    worker_.cancel();
    worker_.waitForRunning();
    const std::lock_guard lock(mutex_);
    stickers_.clear();
}

std::vector<std::shared_ptr<Sticker>> StickerList::snapshot() const
{
    const std::lock_guard lock(mutex_);
    return stickers_;
}

} // namespace vc::video
