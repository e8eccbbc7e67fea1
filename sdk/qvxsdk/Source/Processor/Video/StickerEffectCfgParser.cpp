#include "qvxsdk/Source/Processor/Video/StickerEffectCfgParser.h"
#include "helpers/datafile/datafile.h"
#include "platform/gst/path.h"
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include <algorithm>
#include <filesystem>
#include <json-glib/json-glib.h>

namespace QVXSDK::Source::Processor::Video {
namespace {

const char logTag[] = "StickerEffectCfgParser";

constexpr struct Member {
    const char* path; // in an effect object, with at most one "/"
    GType type;
    const char* field = path;
} members[] = {
    {"type", G_TYPE_STRING},
    {"repeat", G_TYPE_BOOLEAN},
    {"position/origin", G_TYPE_STRING},
    {"position/left", G_TYPE_INT},
    {"position/top", G_TYPE_INT},
    {"position/width", G_TYPE_INT},
    {"position/height", G_TYPE_INT},
    {"flm0-16", G_TYPE_INT},
    {"time", G_TYPE_INT},
    {"ref-width", G_TYPE_INT},
    {"ref-height", G_TYPE_INT},
    {"left-range", G_TYPE_INT, "position/left-range"},
    {"top-range", G_TYPE_INT, "position/top-range"},
    {"animation/left", G_TYPE_INT},
    {"animation/top", G_TYPE_INT},
    {"animation/origin", G_TYPE_STRING},
};

bool load(JsonParser* parser, const std::string& text)
{
    // The parser recurses without a limit of its own.
    constexpr int maxContainers = 2000;
    return std::ranges::count(text, '[') + std::ranges::count(text, '{') <= maxContainers &&
           json_parser_load_from_data(parser, text.c_str(), -1, nullptr);
}

JsonNode* find(JsonNode* node, std::string_view path)
{
    for (const std::string& name : vc::text::split(path, "/"))
        node = node && JSON_NODE_HOLDS_OBJECT(node)
                   ? json_object_get_member(json_node_get_object(node), name.c_str())
                   : nullptr;
    return node;
}

// Empty for anything but a string.
std::string textOf(JsonNode* node)
{
    return node && json_node_get_value_type(node) == G_TYPE_STRING ? json_node_get_string(node) : "";
}

void setMemberValueToStructure(JsonNode* effect, const Member& member, GstStructure* structure)
{
    JsonNode* const node = find(effect, member.path);
    if (!node || !JSON_NODE_HOLDS_VALUE(node)) return;
    if (member.type == G_TYPE_STRING) {
        gst_structure_set(structure, member.field, member.type, textOf(node).c_str(), nullptr);
        return;
    }
    const int value = member.type == G_TYPE_BOOLEAN
                          ? json_node_get_boolean(node)
                          : int(std::clamp<gint64>(json_node_get_int(node), G_MININT, G_MAXINT));
    gst_structure_set(structure, member.field, member.type, value, nullptr);
}

bool staysInFolder(const std::filesystem::path& name)
{
    return !name.empty() && name.is_relative() && std::find(name.begin(), name.end(), "..") == name.end();
}

GstPtr<GstStructure> readEffect(JsonNode* effect, int id, const std::filesystem::path& folder)
{
    const std::string file = textOf(find(effect, "file"));
    std::string key = textOf(find(effect, "decrypt-key"));
    if (!staysInFolder(file) || key.empty()) return nullptr;
    for (char& byte : key) byte = char(static_cast<signed char>(byte) >> 1);

    GVariant* const pathBytes = vc::variantFromPath(vc::text::toUtf16((folder / file).string()));
    GstPtr<GstStructure> structure(gst_structure_new("effect", "id", G_TYPE_INT, id, "file", G_TYPE_VARIANT,
                                                     pathBytes, "decrypt-key", G_TYPE_VARIANT,
                                                     g_variant_new_bytestring(key.c_str()), nullptr));
    for (const Member& member : members) setMemberValueToStructure(effect, member, structure.get());
    return structure;
}

} // namespace

QvxResult StickerEffectCfgParser::getParsedStructure(int id, const std::wstring& path, Effects& effects)
{
    const std::filesystem::path file = vc::text::toUtf8(path);
    const auto cipher = vc::datafile::read(file);
    if (!cipher) {
        QVX_LOG(WARNING, "Failed to open the sticker file.");
        return INVALID_FILE;
    }
    const auto plain = vc::datafile::decrypt(*cipher, vc::datafile::passphrase("Stickers"));
    if (!plain || plain->empty()) {
        QVX_LOG(WARNING, "Invalid file");
        return INVALID_PARAMETER;
    }

    // The format has one more byte after the text; a file that lacks it keeps its closing brace.
    const GstPtr<JsonParser> parser(json_parser_new());
    if (!load(parser.get(), {plain->begin(), plain->end() - 1}) &&
        !load(parser.get(), {plain->begin(), plain->end()})) {
        QVX_LOG(WARNING, "The sticker file is not valid JSON.");
        return SUCCESS;
    }
    JsonNode* const list = find(json_parser_get_root(parser.get()), "effect");
    if (!list || !JSON_NODE_HOLDS_ARRAY(list)) return SUCCESS;
    JsonArray* const array = json_node_get_array(list);
    for (guint i = 0; i < json_array_get_length(array); ++i) {
        if (auto effect = readEffect(json_array_get_element(array, i), id, file.parent_path()))
            effects.push_back(std::move(effect));
        else
            QVX_LOG(WARNING, "Effect %u needs a \"decrypt-key\" and a \"file\" in the sticker's folder.", i);
    }
    return SUCCESS;
}

} // namespace QVXSDK::Source::Processor::Video
