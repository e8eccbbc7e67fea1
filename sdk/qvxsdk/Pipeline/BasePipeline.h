// The base class of every pipeline that the SDK owns: graph, sources, sinks, encoders.
//
//     state 0 --createPipeline--> 1 --runPipeline--> 2 --destroyPipeline--> 0
//
// A failed run leaves the pipeline stopped in state 1, ready for another try. Call the life-cycle operations
// from one thread at a time and never from a streaming thread of the pipeline.
//
// A subclass builds its elements in implementPipeline and calls endPipeline first in its destructor, before
// its members are destroyed.
#pragma once
#include "qvxsdk/Pipeline/SdkThread.h"
#include <condition_variable>
#include <gst/gst.h>
#include <mutex>
#include <qvxsdk/QvxResult.h>
#include <string>

namespace QVXSDK {

class BasePipeline {
public:
    enum State : int { NotCreated = 0, Created = 1, Running = 2 };

    // waitForRunning: runPipeline returns when the pipeline is playing, or fails after 5 seconds.
    // eosOnDestroy: destroyPipeline first drains a running pipeline (to finish a file) for at most 5 seconds.
    // Such a pipeline must not be destroyed on the SDK thread.
    BasePipeline(std::string name, bool waitForRunning, bool eosOnDestroy);
    BasePipeline(const BasePipeline&) = delete;
    BasePipeline& operator=(const BasePipeline&) = delete;
    virtual ~BasePipeline();

    QvxResult createPipeline();
    QvxResult runPipeline();
    QvxResult destroyPipeline();
    void endPipeline(); // destroyPipeline for destructors and the like; a failure is only logged

    int getState() const;
    std::string getName() const { return mName; }
    bool getPipelineFlag() const { return mWaitForRunning; }
    bool isOwnPipeline(const GstElement* element) const { return element && element == mPipeline; }
    GstElement* getPipeline() const { return mPipeline; } // borrowed; null unless created

    // The pipeline takes ownership of the floating reference.
    void addElement(GstElement* element);

    // Pipelines that feed each other run on one clock and one base time.
    GstClock* getClock() const; // a new reference
    void useClock(GstClock* clock);
    GstClockTime getBaseTime() const;
    void setBaseTime(GstClockTime time);
    void setStartTime(GstClockTime time);
    // Adopts the clock and base time of `main`. Call it before this pipeline runs.
    void followClock(const BasePipeline& main);
    void setContext(GstContext* context); // null: nothing happens

protected:
    virtual QvxResult implementPipeline() = 0;
    virtual QvxResult prerunPipeline() { return SUCCESS; }     // before PLAYING is requested
    virtual QvxResult postrunPipeline() { return SUCCESS; }    // once the pipeline counts as running
    virtual QvxResult predestroyPipeline() { return SUCCESS; } // a failure keeps the pipeline as it is
    virtual QvxResult postdestroyPipeline() { return SUCCESS; }

    // Receives every bus message on the SDK thread, after the base class. destroyPipeline waits for it, so
    // take no lock here that a caller of destroyPipeline holds.
    virtual void onBusMessage(GstMessage* message) {}

    // For a subclass that knows earlier than the bus that the pipeline runs.
    void setRunning();

    // Formats an ERROR for the log with `secret` removed, since elements may quote their settings (a stream
    // key). Set the secret before the pipeline runs.
    std::string describeError(GstMessage* message) const;
    void setSecret(std::string secret) { mSecret = std::move(secret); }

private:
    void handleMessage(GstMessage* message);
    bool waitUntilRunning();
    QvxResult abortRun(QvxResult result);
    void finishStream();
    void stop();
    void release();

    const std::string mName;
    std::string mSecret;
    const bool mWaitForRunning;
    const bool mEosOnDestroy;
    GstElement* mPipeline = nullptr;
    BusWatch mWatch;

    mutable std::mutex mLock; // guards what follows; never held while other code is called
    std::condition_variable mChanged;
    State mState = NotCreated;
    bool mStarting = false; // PLAYING was requested; late messages of an earlier run are ignored
    bool mFailed = false;   // an ERROR came since then
    bool mStreamStarted = false;
    bool mEosReceived = false;
};

} // namespace QVXSDK
