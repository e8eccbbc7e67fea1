// The pipeline that prepares a camera's frames, and the audio of the same physical device, for an encoder:
//
//     proxysrc ! [HDR to SDR] ! convert ! download ! proxysink
//     proxysrc ! convert ! [audiomixer] ! proxysink            one proxysrc for each audio input
//
// The audio inputs are captured for this pipeline alone. One that cannot be opened twice is shared with the
// graph that runs it, and one that fails is left out.
#pragma once
#include "qvxsdk/Source/BaseSource.h"
#include <memory>
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/QvxResult.h>
#include <vector>

namespace QVXSDK {
class Chain;
}

namespace QVXSDK::Source {

class RecordFeed final : public BasePipeline {
public:
    struct Format {
        Graph::QvxGraphicsAPI api;
        std::string video; // "I420"
        std::string colorimetry;
        bool toneMap = false;
        bool hdr = false; // with the graph's metadata
        int sampleRate = 0;
        int channels = 0;
        int inputSampleRate = 0; // of the audio inputs; 0 for that of their first capability
    };

    // `camera` is the running pipeline that holds the proxysink `frames`. An empty `containerId` means no
    // audio.
    RecordFeed(Graph::GraphAccess& graph, const BasePipeline& camera, GstElement* frames, Format format,
               std::string containerId);
    ~RecordFeed() override { endPipeline(); }

    // The proxysinks, once the pipeline is created. The second is null without an audio input.
    GstElement* getVideoOutput() const { return mVideoOutput; }
    GstElement* getAudioOutput() const { return mAudioOutput; }
    void endOutputs(); // sends EOS

private:
    struct AudioInput {
        std::string deviceId;
        int channels;
        std::unique_ptr<BaseSource> capture; // null for a shared input
    };

    QvxResult implementPipeline() override;
    QvxResult predestroyPipeline() override;
    void openAudioInputs();
    bool addAudio();
    GstElement* addAudioInput(Chain& chain, const AudioInput& input);

    Graph::GraphAccess& mGraph;
    const BasePipeline& mCamera;
    GstElement* const mFrames;
    const Format mFormat;
    const std::string mContainerId;
    std::vector<AudioInput> mAudioInputs;
    GstElement* mVideoOutput = nullptr;
    GstElement* mAudioOutput = nullptr;
};

} // namespace QVXSDK::Source
