#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/Processor/ProcessorSlots.h"
#include "qvxsdk/Util/ListItems.h"
#include <qvxsdk/Source/Processor/Audio/QvxAudioEqualizer.h>

template class QVXSDK::QvxList<QVXSDK::Source::Processor::Audio::QvxEqualizerFrequency>;
template class QVXSDK::QvxList<float>;

namespace QVXSDK::Source::Processor::Audio {
namespace {
constexpr char logTag[] = "QvxAudioEqualizer";
constexpr QvxSettingRange<float> gains{-24.0f, 12.0f, 0.0f, 0.1f};
} // namespace

void QvxEqualizerFrequency::getFrequencyRange(QvxSettingRange<int>& range)
{
    range = {0, 20000, 1, 1};
}
void QvxEqualizerFrequency::getWidthRange(QvxSettingRange<int>& range)
{
    range = {0, 10000, 1, 1};
}
void QvxAudioEqualizer::getGainRange(QvxSettingRange<float>& range)
{
    range = gains;
}

QvxAudioEqualizer::QvxAudioEqualizer() = default;

QvxAudioEqualizer::QvxAudioEqualizer(QvxList<QvxEqualizerFrequency> bands) : mBands(bands)
{
    for (std::uint64_t band = 0; band < mBands.size(); ++band) mGains.pushBack(0.0f);
}

QvxList<QvxEqualizerFrequency> QvxAudioEqualizer::getFrequencyList() const
{
    return mBands;
}

QvxResult QvxAudioEqualizer::getGain(int index, float& gain) const
{
    if (index < 0 || static_cast<std::uint64_t>(index) >= mGains.size()) {
        QVX_LOG(WARNING, "Index out of range");
        return INVALID_PARAMETER;
    }
    gain = mGains.at(static_cast<std::uint64_t>(index));
    return SUCCESS;
}

QvxResult QvxAudioEqualizer::setGain(int index, float gain)
{
    if (!within(gains, gain)) {
        QVX_LOG(WARNING, "Gain is out of range");
        return INVALID_PARAMETER;
    }
    if (index < 0 || static_cast<std::uint64_t>(index) >= mGains.size()) {
        QVX_LOG(WARNING, "Index out of range");
        return INVALID_PARAMETER;
    }
    mGains.at(static_cast<std::uint64_t>(index)) = gain;
    return SUCCESS;
}

} // namespace QVXSDK::Source::Processor::Audio
