#include "platform/text/text.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/ToString.h"

namespace QVXSDK::Encoder {
namespace {

const char logTag[] = "EncoderHelper";

constexpr int minVideoBitrate = 100, maxVideoBitrate = 500000, maxKeyFrameInterval = 1000;
constexpr int minSide = 16; // one macroblock
// Larger frames need gigabytes of queues, and no codec level allows them.
constexpr int maxSide = 16382;
constexpr std::int64_t maxPixels = 8192 * 8192;

bool contains(const char* numbers, int number)
{
    for (const std::string& one : vc::text::split(numbers, " "))
        if (std::stoi(one) == number) return true;
    return false;
}

QvxList<int> toList(const char* numbers)
{
    QvxList<int> list;
    for (const std::string& one : vc::text::split(numbers, " ")) list.pushBack(std::stoi(one));
    return list;
}

template <class... Values>
bool refuse(const char* reason, Values... values)
{
    QVX_LOG_AS("isEncoderParamValid", WARNING, reason, values...);
    return false;
}

bool isInRange(const char* reason, int value, int min, int max)
{
    return (value >= min && value <= max) || refuse(reason, min, max, value);
}

constexpr char badBitrate[] = "Bitrate is out of range. [min: %d max: %d value: %d]";
constexpr char badInterval[] = "KeyFrame interval is out of range. [min: %d max: %d value: %d]";

bool canEncode(const VideoEncoderRow& row, const QvxResolution& size)
{
    // 4:2:0 video needs even dimensions.
    const auto isValidSide = [](int side) { return side >= minSide && side <= maxSide && side % 2 == 0; };
    return isValidSide(size.mWidth) && isValidSide(size.mHeight) &&
           std::int64_t{size.mWidth} * size.mHeight <= maxPixels &&
           EncoderTable::acceptsInput(row, "width=" + std::to_string(size.mWidth) +
                                               ", height=" + std::to_string(size.mHeight));
}

bool isValid(const QvxVideoEncoderProfile& profile)
{
    if (profile.mEncoder <= VIDEO_ENCODER_BYPASS) return true;
    const VideoEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    if (!row) return refuse("Video encoder is not supported. [Encoder: %d]", profile.mEncoder);
    if (!isInRange(badBitrate, profile.mBitrate, minVideoBitrate, maxVideoBitrate)) return false;
    if (!isInRange(badInterval, profile.mKeyFrameInterval, 0, maxKeyFrameInterval)) return false;
    if (!profile.mFrameRate.mDenominator) return refuse("Denominator cannot be zero.");
    if (!canEncode(*row, profile.mResultion))
        return refuse("Invalid resolution %s.", toString(profile.mResultion).c_str());
    return true;
}

bool isValid(const QvxAudioEncoderProfile& profile)
{
    if (profile.mEncoder <= AUDIO_ENCODER_BYPASS) return true;
    const AudioEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    if (!row) return refuse("Audio encoder is not supported. [Encoder: %d]", profile.mEncoder);
    if (!isInRange(badBitrate, profile.mBitrate, row->minBitrate, row->maxBitrate)) return false;
    if (!contains(row->channels, profile.mChannel))
        return refuse("Channel count %d is not supported.", profile.mChannel);
    if (!contains(row->sampleRates, profile.mSampleRate))
        return refuse("Sample rate %d is not supported.", profile.mSampleRate);
    return true;
}

QvxResult refuseCapability(const char* function, int encoder)
{
    constexpr char logTag[] = "QvxEncoderInfo";
    QVX_LOG_AS(function, ERROR, "Failed to get encoder capability. [Encoder: %d]", encoder);
    return NOT_SUPPORTED;
}

} // namespace

bool EncoderTable::isParamValid(const QvxEncoderParam& param)
{
    return isValid(param.mVideoProfile) && isValid(param.mAudioProfile);
}

QvxList<QvxVideoEncoder> QvxEncoderInfo::getSupportedVideoEncoders()
{
    QvxList<QvxVideoEncoder> list;
    for (const VideoEncoderRow& row : EncoderTable::videoEncoders()) list.pushBack(row.id);
    return list;
}

QvxList<QvxAudioEncoder> QvxEncoderInfo::getSupportedAudioEncoders()
{
    QvxList<QvxAudioEncoder> list;
    for (const AudioEncoderRow& row : EncoderTable::audioEncoders()) list.pushBack(row.id);
    return list;
}

QvxResult QvxEncoderInfo::getVideoEncoderCapability(QvxVideoEncoder encoder,
                                                    QvxVideoEncoderCapability& capability)
{
    const VideoEncoderRow* const row = EncoderTable::find(encoder);
    if (!row) return refuseCapability(__func__, encoder);
    capability = {minVideoBitrate, maxVideoBitrate, 0, maxKeyFrameInterval, row->tenBitFormat != nullptr};
    return SUCCESS;
}

QvxResult QvxEncoderInfo::getAudioEncoderCapability(QvxAudioEncoder encoder,
                                                    QvxAudioEncoderCapability& capability)
{
    const AudioEncoderRow* const row = EncoderTable::find(encoder);
    if (!row) return refuseCapability(__func__, encoder);
    capability = {row->minBitrate, row->maxBitrate, -1, toList(row->sampleRates), toList(row->channels)};
    return SUCCESS;
}

} // namespace QVXSDK::Encoder
