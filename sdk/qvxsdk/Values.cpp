// Comparisons, ranges and the few other operations of the plain value records.
#include <cmath>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxBackground.h>
#include <qvxsdk/Sink/QvxStreamParam.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK {

bool QvxFrameRate::operator<(const QvxFrameRate& other) const
{
    if (!mDenominator || !other.mDenominator) return false;
    return std::uint64_t{mNumerator} * other.mDenominator < std::uint64_t{other.mNumerator} * mDenominator;
}

bool QvxFrameRate::compare(const QvxFrameRate& other) const
{
    if (!mDenominator || !other.mDenominator) return false;
    return std::fabs(double(mNumerator) / mDenominator - double(other.mNumerator) / other.mDenominator) <
           0.01;
}

bool QvxBackground::operator==(const QvxBackground& other) const
{
    if (mType != other.mType) return false;
    if (mType == BACKGROUND_IMAGE) return mImagePath == other.mImagePath;
    return mType != BACKGROUND_COLOR || mColor == other.mColor;
}

namespace Graph {

void Mixer::QvxVideoMixerProperty::getLatencyRange(QvxSettingRange<int>& range)
{
    range = {0, 1000, 0, 1};
}
void Mixer::QvxAudioMixerProperty::getLatencyRange(QvxSettingRange<int>& range)
{
    range = {0, 1000, 0, 1};
}
void Mixer::QvxAudioMixerProperty::getChannelRange(QvxSettingRange<int>& range)
{
    range = {1, 6, 2, 1};
}
void Mixer::QvxAudioMixerProperty::getSampleRateRange(QvxSettingRange<int>& range)
{
    range = {8000, 48000, 48000, 1};
}
void HDR::QvxHDRToneMapping::getLuminanceRange(QvxSettingRange<int>& range)
{
    range = {100, 10000, 3000, 1};
}

} // namespace Graph

void Source::QvxVideoSourceProperty::getBufferingTimeRange(QvxSettingRange<int>& range)
{
    range = {0, 1000, 0, 1};
}

Source::QvxSourceProperty::~QvxSourceProperty() = default;

Source::QvxSourceProperty& Source::QvxSourceProperty::operator=(const QvxSourceProperty& other)
{
    mEventCallback = other.mEventCallback;
    mUserData = other.mUserData;
    return *this;
}

Sink::QvxStreamParam::~QvxStreamParam() = default;
Encoder::QvxAdvancedVideoEncoderParam::~QvxAdvancedVideoEncoderParam() = default;

} // namespace QVXSDK
