// Delivers a source's audio to the host in the requested format, in order. The callbacks run on the graph's
// queue, so the host may block or stop the reader from inside one; a host that falls far behind misses
// buffers.
//
// After stop() and CallbackQueue::finish(owner) the host is not called any more.
#pragma once
#include "qvxsdk/Pipeline/CallbackQueue.h"
#include "qvxsdk/Source/SourceOperations.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source {

class AudioReader {
public:
    using Callback = AudioOperations::AudioCallback;

    AudioReader(CallbackQueue& queue, CallbackQueue::Owner owner) : mQueue(queue), mOwner(owner) {}
    ~AudioReader() { stop(); }
    AudioReader(const AudioReader&) = delete;

    // Adds its own branch to the tee.
    QvxResult start(GstElement* tee, QvxAudioFormat format, int sampleRate, int channels, Callback callback,
                    void* user);
    void stop();
    bool isRunning() const { return mBranch; }

private:
    struct Listener;

    CallbackQueue& mQueue;
    const CallbackQueue::Owner mOwner;
    std::shared_ptr<Listener> mListener;
    GstElement* mBranch = nullptr;
};

} // namespace QVXSDK::Source
