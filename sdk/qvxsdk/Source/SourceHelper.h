// Checks and look-ups that a graph makes before it creates a source.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxMediaInfo.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/QvxSourceProperty.h>

namespace QVXSDK::Source {

namespace SourceHelper {
bool isSourcePropertyValid(const QvxSourceProperty& property);
// Channel count and positions of the default audio output. Without one, returns false and sets both to 0.
bool getDefaultRenderChannels(int& channels, std::uint64_t& channelMask);
} // namespace SourceHelper

namespace MediaInfoParser {
QvxResult parse(const wchar_t* path, QvxMediaInfo& info);
}

} // namespace QVXSDK::Source
