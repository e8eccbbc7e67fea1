// Reads an encrypted sticker configuration into the "effect-cfg" structures of the beauty-face element.
#pragma once
#include "platform/gst/ptr.h"
#include <qvxsdk/QvxResult.h>
#include <string>
#include <vector>

namespace QVXSDK::Source::Processor::Video {

class StickerEffectCfgParser {
public:
    using Effects = std::vector<GstPtr<GstStructure>>;

    // Appends one structure per effect, each with this id. Returns INVALID_FILE if the file cannot be read
    // and INVALID_PARAMETER if it cannot be decrypted or is empty. Invalid JSON has no effects. An effect
    // without a key, or without a file inside the configuration's folder, is skipped with a warning.
    static QvxResult getParsedStructure(int id, const std::wstring& path, Effects& effects);
};

} // namespace QVXSDK::Source::Processor::Video
