// Fixed frequency bands, each with an adjustable gain.
#pragma once
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source::Processor::Audio {

struct QVXSDK_API QvxEqualizerFrequency {
    int frequency = 1; // Hz
    int width = 1;     // Hz

    static void getFrequencyRange(QvxSettingRange<int>& range);
    static void getWidthRange(QvxSettingRange<int>& range);
};

class QVXSDK_API QvxAudioEqualizer {
public:
    QvxAudioEqualizer(); // no bands
    explicit QvxAudioEqualizer(QvxList<QvxEqualizerFrequency> bands);

    QvxList<QvxEqualizerFrequency> getFrequencyList() const;
    // Return INVALID_PARAMETER and change nothing for a gain out of range or an unknown band.
    QvxResult getGain(int index, float& gain) const;
    QvxResult setGain(int index, float gain);
    static void getGainRange(QvxSettingRange<float>& range); // dB

private:
    QvxList<QvxEqualizerFrequency> mBands;
    QvxList<float> mGains; // as many as there are bands
};

} // namespace QVXSDK::Source::Processor::Audio
