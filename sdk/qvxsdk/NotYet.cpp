// What does not exist yet answers here, truthfully with "there is none". Whoever builds it takes its lines
// out; the file goes with the last of them.
#include "qvxsdk/Source/SourceBase.h"

namespace QVXSDK::Source {

BaseSource* makeAudioSource(const SourceArguments&)
{
    return nullptr;
}

BaseSource* makeDesktopAudioSource(const SourceArguments&)
{
    return nullptr;
}

} // namespace QVXSDK::Source
