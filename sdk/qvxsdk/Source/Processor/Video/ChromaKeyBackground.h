// Makes the chroma key's two plates and a key range from a picture of the screen.
#pragma once
#include "video/keyplate/keyplate.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source::Processor::Video {

// Returns INVALID_FILE if a file cannot be read or written, and OPERATION_FAILED if the picture cannot be
// decoded. Existing plates are replaced only once both new ones are written. Blocks; needs no pipeline and no
// lock.
QvxResult estimateChromaKeyBackground(const wchar_t* background, const wchar_t* plate1, const wchar_t* plate2,
                                      vc::video::KeyPlates& result);

} // namespace QVXSDK::Source::Processor::Video
