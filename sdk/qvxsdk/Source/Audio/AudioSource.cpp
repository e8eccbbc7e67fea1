// A microphone or the audio of a capture card. A card that passes the HDMI bitstream through delivers AC-3,
// which is decoded here.
#include "platform/gst/ptr.h"
#include "platform/tsan.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Audio/AudioCaptureSource.h"
#include "qvxsdk/Source/Audio/AudioReader.h"
#include "qvxsdk/Source/Audio/NoiseDetector.h"
#include <gst/audio/audio.h>
#include <optional>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "AudioSource";

// The channels of a Dolby signal that each of the source's six has: front left and right, centre, low
// frequencies, rear left and right. A signal has one of the two at most.
constexpr GstAudioChannelPosition dolbyChannels[6][2] = {
    {GST_AUDIO_CHANNEL_POSITION_FRONT_LEFT, GST_AUDIO_CHANNEL_POSITION_MONO},
    {GST_AUDIO_CHANNEL_POSITION_FRONT_RIGHT, GST_AUDIO_CHANNEL_POSITION_MONO},
    {GST_AUDIO_CHANNEL_POSITION_FRONT_CENTER, GST_AUDIO_CHANNEL_POSITION_INVALID},
    {GST_AUDIO_CHANNEL_POSITION_LFE1, GST_AUDIO_CHANNEL_POSITION_INVALID},
    {GST_AUDIO_CHANNEL_POSITION_SIDE_LEFT, GST_AUDIO_CHANNEL_POSITION_REAR_CENTER},
    {GST_AUDIO_CHANNEL_POSITION_SIDE_RIGHT, GST_AUDIO_CHANNEL_POSITION_REAR_CENTER}};

// The "mix-matrix" of an "audioconvert": a row for each of the six, with a factor for each channel of the
// signal.
std::string mixMatrixFor(const GstAudioInfo& signal)
{
    std::string matrix;
    for (const auto& [own, shared] : dolbyChannels) {
        matrix += matrix.empty() ? "<<" : ">, <";
        for (int i = 0; i < signal.channels; ++i) {
            const GstAudioChannelPosition channel = signal.position[i];
            const bool isRear = channel == GST_AUDIO_CHANNEL_POSITION_REAR_CENTER;
            matrix += i ? ", (float)" : "(float)";
            matrix += channel != own && channel != shared ? "0" : isRear ? "0.707" : "1";
        }
    }
    return matrix + ">>";
}

class AudioSource final : public AudioCaptureSource<QvxAudioSourceProperty>, public AudioOperations {
public:
    explicit AudioSource(const SourceArguments& arguments)
        : AudioCaptureSource(arguments,
                             !Device::isNotToUseDevice(
                                 static_cast<const QvxAudioSourceProperty*>(arguments.property)->mDevice)),
          mReader(callbacks(), callbackOwner())
    {
        applyNoiseDetector();
    }
    ~AudioSource() override { endPipeline(); }

    QvxResult getNoiseDetectorParam(QvxFeature<QvxAudioNoiseDetector>& param) const override
    {
        param = mProperty.mNoiseDetector;
        return SUCCESS;
    }
    QvxResult setNoiseDetectorParam(const QvxFeature<QvxAudioNoiseDetector>& param) override
    {
        mProperty.mNoiseDetector = param;
        applyNoiseDetector();
        return SUCCESS;
    }

    QvxResult startAudioCapturing(QvxAudioFormat format, int sampleRate, int channels, AudioCallback callback,
                                  void* user) override
    {
        const auto refuse = [](QvxResult result, const char* why) {
            QVX_LOG_AS("startAudioCapturing", WARNING, "%s", why);
            return result;
        };
        if (getState() != Running) return refuse(NOT_RUNNING, "Source is not running");
        if (mReader.isRunning()) return refuse(WRONG_STATE, "Audio callback is ready started.");
        if (!callback) return refuse(INVALID_PARAMETER, "Callback function is NULL.");
        return mReader.start(mOutputTee, format, sampleRate, channels, callback, user);
    }
    void stopAudioCapturing() override { mReader.stop(); }

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        const QvxResult result = mProperty.mFormat == AUDIO_FORMAT_AC3     ? addCoded(chain)
                                 : Device::hasCardAudio(mProperty.mDevice) ? addCard(chain)
                                                                           : addMicrophone(chain);
        if (result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to create audio source.");
            return result;
        }
        watchNoise(addInternalFormat(chain, getChannels()));
        return finishAudio(chain);
    }

    QvxResult predestroyPipeline() override
    {
        mReader.stop();
        return AudioCaptureSource::predestroyPipeline();
    }

    QvxResult addMicrophone(Chain& chain)
    {
        // The endpoint's name may have changed since the host stored the path.
        Device::QvxAudioSourceDevice known;
        const bool isKnown = Device::Manager::QvxDeviceManager::getAudioSourceDevice(
                                 mProperty.mDevice.mId.getString(), known) == SUCCESS;
        std::string endpoint;
        if (const QvxResult result = Device::findElementDevice(isKnown ? known : mProperty.mDevice, endpoint);
            result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to get audio device path.");
            return result;
        }
        return addCapture(chain, endpoint, mProperty.mFormat, mProperty.mSampleRate, mProperty.mChannels);
    }

    QvxResult addCard(Chain& chain)
    {
        GstElement* const capture = chain.add("qvxdsaudiosrc");
        chain.addCaps(
            GstHelper::createCaps(AUDIO_FORMAT_S16LE, mProperty.mSampleRate, unsigned(getChannels())));
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(capture, "device-path", mProperty.mDevice.mPath.getString(), "do-timestamp", TRUE,
                     nullptr);
        return SUCCESS;
    }

    QvxResult addCoded(Chain& chain)
    {
        std::string card;
        if (const QvxResult result = getThirdPathPart(mProperty.mDevice.mPath.getString(), card);
            result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to get audio device path.");
            return result;
        }
        GstElement* const capture = chain.add("qvxwdmaudiosrc");
        chain.add("ac3parse");
        GstElement* const decoder = chain.add("avdec_ac3");
        if (!chain.isComplete()) return CREATE_FAILED;
        keepChannelsApart(decoder);
        g_object_set(capture, "device-path", card.c_str(), "do-timestamp", TRUE, nullptr);
        return SUCCESS;
    }

    // On its own, the converter behind the decoder would spread fewer than six channels over all six. The
    // signal can change its channels at any time.
    static void keepChannelsApart(GstElement* decoder)
    {
        const auto prepareConverter = [](GstPad* pad, GstPadProbeInfo* info) {
            GstEvent* const event = GST_PAD_PROBE_INFO_EVENT(info);
            // The capture would fail: a converter with a matrix takes no other number of channels than that.
            if (GST_EVENT_TYPE(event) == GST_EVENT_RECONFIGURE) return GST_PAD_PROBE_DROP;
            const GstPtr<GstPad> converter(gst_pad_get_peer(pad));
            if (GST_EVENT_TYPE(event) != GST_EVENT_CAPS || !converter) return GST_PAD_PROBE_OK;
            GstCaps* caps = nullptr;
            gst_event_parse_caps(event, &caps);
            GstAudioInfo signal;
            if (!gst_audio_info_from_caps(&signal, caps)) return GST_PAD_PROBE_OK;
            GObject* const element = G_OBJECT(GST_PAD_PARENT(converter.get()));
#if GST_CHECK_VERSION(1, 26, 0)
            // It takes only a matrix for the channels that it has already, and an empty one fits any.
            gst_util_set_object_arg(element, "mix-matrix", "<>");
            gst_pad_send_event(converter.get(), gst_event_ref(event));
#endif
            gst_util_set_object_arg(element, "mix-matrix", mixMatrixFor(signal).c_str());
            return GST_PAD_PROBE_OK;
        };
        const GstPtr<GstPad> output(gst_element_get_static_pad(decoder, "src"));
        DataFlow::addProbe(output.get(), GST_PAD_PROBE_TYPE_EVENT_BOTH, prepareConverter);
    }

    // --- Noise -----------------------------------------------------------------------------------------

    void applyNoiseDetector()
    {
        const auto& [enabled, values] = mProperty.mNoiseDetector;
        std::lock_guard guard(mNoiseLock);
        mNoise.reset();
        if (!enabled) return;
        mNoise.emplace();
        mNoise->setSampleRate(getSampleRate());
        mNoise->setParameters({.threshold = values.mThreshold, .triggerTime = values.mFactor});
    }

    void watchNoise(GstElement* element)
    {
        if (!element) return;
        const GstPtr<GstPad> pad(gst_element_get_static_pad(element, "src"));
        const auto watch = [](GstPad*, GstPadProbeInfo* info, gpointer self) {
            static_cast<AudioSource*>(vc::tsan::acquire(self))->detectNoise(GST_PAD_PROBE_INFO_BUFFER(info));
            return GST_PAD_PROBE_OK;
        };
        gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, watch, vc::tsan::release(this), nullptr);
    }

    void detectNoise(GstBuffer* buffer)
    {
        std::lock_guard guard(mNoiseLock);
        GstMapInfo bytes;
        if (!mNoise || !gst_buffer_map(buffer, &bytes, GST_MAP_READ)) return;
        const int channels = getChannels();
        mNoise->process(reinterpret_cast<const float*>(bytes.data), channels,
                        int(bytes.size / sizeof(float)) / channels, true);
        gst_buffer_unmap(buffer, &bytes);
        if (!mNoise->isTriggered()) return;
        mNoise->reset();
        postEvent(Event::SOURCE_EVENT_NOISE_DETECTED);
    }

    std::mutex mNoiseLock;
    std::optional<NoiseDetector> mNoise; // while it is on
    AudioReader mReader;
};

} // namespace

BaseSource* makeAudioSource(const SourceArguments& arguments)
{
    return new AudioSource(arguments);
}

} // namespace QVXSDK::Source
