// A still picture as a live source. It is read, decoded and converted once:
//
//     filesrc ! decoder ! texture in the graph's format ! [SDR to HDR] ! imagefreeze ! proxysink
#include "platform/text/text.h"
#include "platform/tsan.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/SourceBase.h"
#include "qvxsdk/ToString.h"
#include <atomic>
#include <fstream>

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
        case MEDIA_CODEC_PNG: // pngdec shifts the transparency of 16-bit pictures by a pixel
            return hasSixteenBits() ? "gdkpixbufdec" : "pngdec";
        case MEDIA_CODEC_BMP:
            return "gdkpixbufdec";
        default:
            return nullptr;
        }
    }

    // The 25th byte of a PNG file is its number of bits.
    bool hasSixteenBits() const
    {
        std::ifstream file(getPath(), std::ios::binary);
        return file.seekg(24) && file.get() == 16;
    }

    std::string getPath() const { return vc::text::toUtf8(mProperty.mPath.getString()); }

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
        g_object_set(file, "location", getPath().c_str(), nullptr);
        g_object_set(freeze, "is-live", TRUE, nullptr);
        chain.addCaps(parseCaps("video/x-raw(ANY), framerate=" + toString(mFrameRate)));
        const int result = finishPicture(chain, mHDRGraph);
        GstPad* const output = gst_element_get_static_pad(freeze, "src");
        gst_pad_add_probe(output, GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM, watchForEnd, vc::handOver(this),
                          nullptr);
        gst_object_unref(output);
        return result;
    }

    // A still picture has no end. One that comes says that the file had no whole picture.
    static GstPadProbeReturn watchForEnd(GstPad*, GstPadProbeInfo* info, gpointer source)
    {
        if (GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) == GST_EVENT_EOS)
            vc::takeBack(static_cast<ImageSource*>(source))->tellFailure();
        return GST_PAD_PROBE_OK;
    }

    void onBusMessage(GstMessage* message) override
    {
        if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) tellFailure();
    }

    void tellFailure()
    {
        if (!mFailed.exchange(true)) tellEvent(Event::SOURCE_EVENT_ERROR);
    }

    const QvxMediaInfo::QvxVideoTrack mPicture;
    const QvxFrameRate mFrameRate;
    std::atomic<bool> mFailed = false;
};

} // namespace

BaseSource* makeImageSource(const SourceArguments& arguments)
{
    return new ImageSource(arguments);
}

} // namespace QVXSDK::Source
