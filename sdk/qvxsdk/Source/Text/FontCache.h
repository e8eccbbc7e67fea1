// The list of installed fonts, which QvxCore::init starts to build and QvxCore::uninit releases.
#pragma once

namespace QVXSDK::Source {

void buildFontList();
void releaseSourceCaches();

} // namespace QVXSDK::Source
