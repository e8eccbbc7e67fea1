// The pictures that background removal compares a source with: one of the empty scene, and two plates that
// the SDK derives from it. They lie in folder(), and a source's values name them.
//
// A copied profile shares the pictures of the original, so a capture never overwrites one.
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/MattingValues.h"
#include "plugins/frame/SourceBinding.h"

namespace Background {

// Creates the folder if it is missing.
QString folder();

enum Fit {
    Missing,
    WrongSize, // the source has changed its resolution since
    Usable
};
Fit fitOf(const EffectValues& values, QSize sourceSize);

// What capture() returns when the picture shows no green screen.
inline constexpr QVXSDK::QvxResult NoGreen = QVXSDK::NOT_SUPPORTED;

// Photographs the source and derives everything that depends on the background, as values to store. It is
// taken before the source's own background removal. Blocks for up to 4 s; leaves no file if it fails.
// `name` is that of the files, without the ending. The mode is the best that this computer can apply to each
// frame, of which there is one every `frameTime`.
QVXSDK::QvxResult capture(const SourceBinding::VideoController& camera, const QString& name,
                          std::chrono::duration<double> frameTime, Matting::Changes& result);

// A new name for pictures of this source.
QString newName(const SourceBinding& source);

// Deletes the pictures that no source refers to.
void removeUnused();

} // namespace Background
