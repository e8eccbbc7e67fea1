#include "platform/devices/sound.h"
#include "qvxsdk/Source/SourceHelper.h"

namespace QVXSDK::Source {

bool SourceHelper::getDefaultRenderChannels(int& channels, std::uint64_t& channelMask)
{
    const auto output = vc::devices::SoundServer::instance().defaultOutput();
    channels = output ? output->format.channels : 0;
    channelMask = output ? output->format.channelMask : 0;
    return output.has_value();
}

} // namespace QVXSDK::Source
