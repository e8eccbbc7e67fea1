// The audio paths of a box with the capture chip. Volumes are gains; an input is muted by taking it out of
// the mixers of the outputs. Both are slow to read and therefore cached while the device is open.
#include "qvxsdk/Device/Controller/Chip/ChipDrivers.h"

namespace QVXSDK::Device::Controller {
namespace {

using enum vc::vendor::Function;

enum MixerSource { Microphone = 1, LineIn = 2, Hdmi = 4 };

// One number in the chip.
class Register {
public:
    Register(ChipSession& chip, Function getter, Function setter)
        : mChip(chip), mGetter(getter), mSetter(setter)
    {
    }

    QvxResult get(int& value)
    {
        int number = mCache.value_or(0);
        if (!mCache)
            if (const QvxResult result = mChip.get(mGetter, number, DEVICE_IO_FAILED)) return result;
        mCache = value = number;
        return SUCCESS;
    }

    QvxResult set(int value, QvxResult failure = DEVICE_IO_FAILED)
    {
        const QvxResult result = mChip.set(mSetter, value, failure);
        if (!result) mCache = value;
        return result;
    }

private:
    ChipSession& mChip;
    const Function mGetter, mSetter;
    std::optional<int> mCache;
};

QvxResult getMute(Register& mixer, MixerSource source, bool& mute)
{
    int sources = 0;
    const QvxResult result = mixer.get(sources);
    if (!result) mute = !(sources & source);
    return result;
}

QvxResult setMute(Register& mixer, MixerSource source, bool mute, QvxResult writeFailure = DEVICE_IO_FAILED)
{
    int sources = 0;
    const QvxResult result = mixer.get(sources);
    return result ? result : mixer.set(mute ? sources & ~source : sources | source, writeFailure);
}

class ChipAudio final : public QVXDeviceControllerBase {
public:
    explicit ChipAudio(ChipSession& chip) : mChip(chip) {}

#define VOLUME(name, from, to)                                                                               \
    QvxResult get##name(int& volume) override                                                                \
    {                                                                                                        \
        return m##name.get(volume);                                                                          \
    }                                                                                                        \
    QvxResult set##name(const int& volume) override                                                          \
    {                                                                                                        \
        return m##name.set(volume);                                                                          \
    }                                                                                                        \
    QvxResult get##name##Range(int& min, int& max, int& step) override                                       \
    {                                                                                                        \
        return giveRange(min, max, step, from, to);                                                          \
    }

    VOLUME(HDMIVolume, -72, 30)
    VOLUME(LineInVolume, -10000, 10000)
    VOLUME(MicVolume, -18, 52)
    VOLUME(HeadphoneVolume, -50, 12)

    QvxResult getHDMIVolumeMute(bool& mute) override
    {
        return getMute(mUsbMixer, Hdmi, mute);
    }
    QvxResult getLineInVolumeMute(bool& mute) override
    {
        return getMute(mHeadphoneMixer, LineIn, mute);
    }
    QvxResult getMicVolumeMute(bool& mute) override
    {
        return getMute(mUsbMixer, Microphone, mute);
    }

    QvxResult setHDMIVolumeMute(const bool& mute) override
    {
        const ChipSession::Guard guard(mChip);
        const QvxResult result = setMute(mUsbMixer, Hdmi, mute);
        return result ? result : setMute(mHeadphoneMixer, Hdmi, mute);
    }

    QvxResult setLineInVolumeMute(const bool& mute, const bool& muteUsbAudioOnly) override
    {
        const ChipSession::Guard guard(mChip);
        const QvxResult result = setMute(mUsbMixer, LineIn, mute || muteUsbAudioOnly);
        return result ? result : setMute(mHeadphoneMixer, LineIn, mute);
    }

    QvxResult setMicVolumeMute(const bool& mute) override
    {
        const ChipSession::Guard guard(mChip);
        const QvxResult result = setMute(mUsbMixer, Microphone, mute, FAILED);
        return result ? result : setMute(mI2sMixer, Microphone, mute);
    }

    QvxResult getHeadphoneVolumeMute(bool& mute) override
    {
        return mChip.get(AT_Audio_Get_DACHP_Mute, onWhenOne, mute);
    }
    QvxResult setHeadphoneVolumeMute(const bool& mute) override
    {
        return mChip.set(AT_Audio_Set_DACHP_Mute, mute);
    }
    QvxResult getDolbyOutput(bool& on) override
    {
        return mChip.get(AT_Audio_CSR_Get_Send_Non_Pcm_Data_On_off, onUnlessZero, on);
    }
    QvxResult setDolbyOutput(const bool& on) override
    {
        return mChip.set(AT_Audio_Send_Non_Pcm_Data, on);
    }

private:
    ChipSession& mChip;
    Register mHDMIVolume{mChip, AT_Audio_Get_HdmiDPRX_VolumeGain, AT_Audio_Set_HdmiDPRX_VolumeGain};
    Register mLineInVolume{mChip, AT_Get_Aux_In_Volume, AT_Set_Aux_In_Volume};
    Register mMicVolume{mChip, AT_Audio_Get_ADC_VolumeGain, AT_Audio_Set_ADC_VolumeGain};
    Register mHeadphoneVolume{mChip, AT_Audio_Get_HPOUTgain, AT_Audio_Set_HPOUTgain};
    Register mUsbMixer{mChip, AT_Audio_Get_UacOut2_MixerSource, AT_Audio_Set_UacOut2_MixerSource};
    Register mI2sMixer{mChip, AT_Audio_Get_I2SOut_MixerSource, AT_Audio_Set_I2SOut_MixerSource};
    Register mHeadphoneMixer{mChip, AT_Audio_Get_DACHP_MixerSource, AT_Audio_Set_DACHP_MixerSource};
};

} // namespace

Driver makeChipAudio(ChipSession& chip)
{
    return std::make_unique<ChipAudio>(chip);
}

} // namespace QVXSDK::Device::Controller
