// The level meter and the monitor output of a source with audio. A source derives from it in addition to
// ProxiedSource:
//
//     implementPipeline:   … 32-bit float at 48000 Hz …; mSound = addTaps(chain, channels); …
//     postrunPipeline:     startMonitor();
//     predestroyPipeline:  stopMonitor();
//     onBusMessage:        onLevelMessage(message);
#pragma once
#include "qvxsdk/Source/ProxiedSource.h"
#include <memory>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {
class AudioMonitorSink;
}

namespace QVXSDK::Source {

class AudioTaps : public SoundOperations {
public:
    QvxFeature<QvxSoundLevel> getLevelParam() const override;
    QvxResult setLevelParam(const QvxFeature<QvxSoundLevel>& level) override;
    bool getMonitorState() const override { return mMonitorOn; }
    // If the monitor cannot start, it stays off and the source keeps running.
    QvxResult setMonitorState(bool on) override;

protected:
    // `source` is the object itself. A monitor that is on starts with the source.
    AudioTaps(BasePipeline& source, CallbackQueue& callbacks, int sourceId,
              const QvxFeature<QvxSoundLevel>& level, bool monitorOn);
    ~AudioTaps();

    // Adds the meter and a tee. Returns the tee, or null when the chain is incomplete.
    GstElement* addTaps(Chain& chain, int channels);
    void onLevelMessage(GstMessage* message);
    QvxResult startMonitor();
    void stopMonitor();
    // True while the source captures the default output; the monitor is silent then. Called on the streaming
    // thread for every buffer, because the default output can change at any time.
    virtual bool wouldFeedBack() const { return false; }

private:
    struct Level; // shared with queued reports
    void applyLevel();

    BasePipeline& mSource;
    CallbackQueue& mCallbacks;
    const CallbackQueue::Owner mOwner;
    const std::shared_ptr<Level> mLevel;
    GstElement* mLevelElement = nullptr;
    int mChannels = 2;
    GstElement* mTee = nullptr;
    bool mMonitorOn;
    std::unique_ptr<Sink::AudioMonitorSink> mMonitor;
    GstElement* mMonitorBranch = nullptr;
};

} // namespace QVXSDK::Source
