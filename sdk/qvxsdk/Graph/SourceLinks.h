// The elements that bring a graph's sources into its main pipeline, from a "proxysrc", or a graph source's
// "appsrc", to the video and audio stages.
//
// The link of a removed graph source with video is kept for the next one (see GraphInputs.h). If none follows
// soon it is dropped, except for the video of a graph without a mixer, which keeps repeating its last frame.
// Operations require the graph's lock.
#pragma once
#include "qvxsdk/Graph/AudioStage.h"
#include "qvxsdk/Graph/GraphInputs.h"
#include "qvxsdk/Graph/VideoStage.h"
#include "qvxsdk/Source/BaseSource.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

class SourceLinks {
public:
    struct VideoFormat {
        QvxResolution size;
        QvxFrameRate rate;
    };
    struct VideoLink {
        std::vector<GstElement*> elements;
        GstPtr<GstPad> mixerPad;                // with any mixer
        std::unique_ptr<GraphVideoInput> input; // of a graph source
    };
    struct AudioLink {
        std::vector<GstElement*> elements;
        std::unique_ptr<GraphAudioInput> input; // of a graph source
    };
    struct Link {
        VideoLink video;
        AudioLink audio;
    };
    struct Feeds {
        DataFlow::Feed video, audio;
    };

    SourceLinks(GraphAccess& graph, const QvxGraphFeature& feature, VideoStage& video, AudioStage& audio);

    // Links a source whose pipeline is created but not running. A graph source passes the feeds that it
    // shows. `place` is called with the mixer pad, if any, before video flows. Unlink after a failure, too.
    QvxResult link(GstElement* pipeline, Source::BaseSource& source, const Feeds* feeds, Link& link,
                   const std::function<void(GstPad*)>& place);
    // Takes the source out of the mix at once, before its pipeline is stopped.
    void hide(Link& link);
    // Call this after the source's pipeline has stopped.
    void unlink(Link& link);
    void dropKeptLink();

    // In a running graph without a video mixer: the format of the video that reaches the tee.
    const std::optional<VideoFormat>& getSingleFormat() const { return mSingleFormat; }

private:
    QvxResult linkVideo(GstElement* pipeline, Source::BaseSource& source, bool isGraph, VideoLink& link,
                        const std::function<void(GstPad*)>& place);
    QvxResult linkAudio(GstElement* pipeline, Source::BaseSource& source, bool isGraph, AudioLink& link);
    void keep(Link& link);
    void drop(VideoLink& link);
    void drop(AudioLink& link);

    GraphAccess& mGraph;
    const QvxGraphFeature& mFeature;
    VideoStage& mVideo;
    AudioStage& mAudio;
    std::optional<VideoFormat> mSingleFormat;
    Link mKept;
    unsigned mKeptSerial = 0; // lets the timer recognise the link that it was started for
    std::unique_ptr<vc::tasks::Queue> mTimer;
};

} // namespace QVXSDK::Graph
