// A still picture as a live source. It is read, decoded and converted once:
//
//     filesrc ! decoder ! texture in the graph's format ! [SDR to HDR] ! imagefreeze ! proxysink
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/SourceBase.h"
#include "qvxsdk/ToString.h"

namespace QVXSDK::Source {
namespace {

const char logTag[] = "ImageSource";

class ImageSource final : public SourceOf<QvxImageSourceProperty, PictureSource> {
public:
    explicit ImageSource(const SourceArguments& arguments)
        : SourceOf(arguments), mPicture(arguments.media.mVideoTracks.at(0)),
          mFrameRate(arguments.mixerFrameRate)
    {
    }
    ~ImageSource() override { destroyPipeline(); }

    QvxResolution getResolution() const override { return {mPicture.mWidth, mPicture.mHeight}; }
    QvxFrameRate getFrameRate() const override { return mFrameRate; }

private:
    const char* getDecoder() const
    {
        switch (mPicture.mCodec) {
        case MEDIA_CODEC_JPEG:
            return "jpegdec";
        case MEDIA_CODEC_PNG:
            return "pngdec";
        case MEDIA_CODEC_BMP:
            return "gdkpixbufdec";
        default:
            return nullptr;
        }
    }

    int implementPipeline() override
    {
        const char* const decoder = getDecoder();
        if (!decoder) {
            QVX_LOG(WARNING, "Codec %d is not supported", mPicture.mCodec);
            return NOT_SUPPORTED;
        }
        Chain chain(getPipeline());
        GstElement* const file = chain.add("filesrc");
        chain.add(decoder);
        addTexture(chain);
        if (mHDRGraph) chain.add("qvxd3d11sdr2hdr");
        GstElement* const freeze = chain.add("imagefreeze");
        if (!freeze) return CREATE_FAILED;
        g_object_set(file, "location", vc::text::toUtf8(mProperty.mPath.getString()).c_str(), nullptr);
        g_object_set(freeze, "is-live", TRUE, nullptr);
        chain.addCaps(parseCaps("video/x-raw(ANY), framerate=" + toString(mFrameRate)));
        return finishPicture(chain, mHDRGraph);
    }

    void onBusMessage(GstMessage* message) override { tellFirstError(message); }

    const QvxMediaInfo::QvxVideoTrack mPicture;
    const QvxFrameRate mFrameRate;
};

} // namespace

BaseSource* makeImageSource(const SourceArguments& arguments)
{
    return new ImageSource(arguments);
}

} // namespace QVXSDK::Source
