// Hands the sound of a source to the host, in the format that the host asks for, in order. The calls come
// from the graph's queue, so the host may take its time or stop it from inside a call; one that falls far
// behind misses some.
//
// After stop() and CallbackQueue::finish(owner) the host is not called any more.
#pragma once
#include "qvxsdk/Pipeline/CallbackQueue.h"
#include "qvxsdk/Source/SourceOperations.h"

namespace QVXSDK::Source {

class AudioReader {
public:
    using Callback = AudioOperations::AudioCallback;

    AudioReader(CallbackQueue& queue, CallbackQueue::Owner owner) : mQueue(queue), mOwner(owner) {}
    ~AudioReader() { stop(); }
    AudioReader(const AudioReader&) = delete;

    // On a branch of its own behind the tee.
    int start(GstElement* tee, QvxAudioFormat format, int sampleRate, int channels, Callback callback,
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
