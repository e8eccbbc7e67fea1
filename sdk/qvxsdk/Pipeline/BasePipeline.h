// The base of every pipeline that the SDK owns: graph, sources, sinks, encoders.
//
//     state 0 --createPipeline--> 1 --runPipeline--> 2 --destroyPipeline--> 0
//
// A run that fails leaves the pipeline in state 1, stopped, ready for another try. The life-cycle
// operations are called by one thread at a time and never by a streaming thread of the pipeline;
// results are QvxResult values, 0 is success.
//
// A subclass builds its elements in implementPipeline and calls destroyPipeline first thing in its
// destructor, before its members go.
#pragma once
#include "qvxsdk/Pipeline/SdkThread.h"
#include <condition_variable>
#include <gst/gst.h>
#include <mutex>
#include <string>

namespace QVXSDK {

class BasePipeline {
public:
    enum State : int { NotCreated = 0, Created = 1, Running = 2 };

    // waitForRunning: runPipeline returns when the pipeline really plays, or fails after 5 seconds.
    // eosOnDestroy: destroyPipeline first lets a running pipeline finish what it has (a file's end),
    // for at most 5 seconds. Such a pipeline must not be destroyed on the SDK thread.
    BasePipeline(std::string name, bool waitForRunning, bool eosOnDestroy);
    BasePipeline(const BasePipeline&) = delete;
    BasePipeline& operator=(const BasePipeline&) = delete;
    virtual ~BasePipeline();

    int createPipeline();
    int runPipeline();
    int destroyPipeline();

    int getState() const;
    std::string getName() const { return mName; }
    bool getPipelineFlag() const { return mWaitForRunning; }
    bool isOwnPipeline(const GstElement* element) const { return element && element == mPipeline; }
    GstElement* getPipeline() const { return mPipeline; } // borrowed; null unless created

    // The pipeline takes over the floating reference.
    void addElement(GstElement* element);

    // Pipelines that feed each other run on one clock and one base time.
    GstClock* getClock() const; // a new reference
    void useClock(GstClock* clock);
    GstClockTime getBaseTime() const;
    void setBaseTime(GstClockTime time);
    void setStartTime(GstClockTime time);
    // All of that at once, before this pipeline runs: takes over clock and base time of `main`.
    void followClock(const BasePipeline& main);
    void setContext(GstContext* context); // null: nothing happens

protected:
    virtual int implementPipeline() = 0;
    virtual int prerunPipeline() { return 0; }     // before PLAYING is requested
    virtual int postrunPipeline() { return 0; }    // once the pipeline counts as running
    virtual int predestroyPipeline() { return 0; } // anything but 0 keeps the pipeline as it is
    virtual int postdestroyPipeline() { return 0; }

    // Every message of the bus, on the SDK thread, after the base has looked at it. destroyPipeline
    // waits for it: take no lock here that a caller of destroyPipeline holds.
    virtual void onBusMessage(GstMessage* message) {}

    // For a subclass that knows earlier than the bus that the pipeline runs.
    void setRunning();

    // The text of an ERROR for the log. Elements may quote what they were given (a server its stream's key):
    // `secret` never stands in it. Set it before the pipeline runs.
    std::string describeError(GstMessage* message) const;
    void setSecret(std::string secret) { mSecret = std::move(secret); }

private:
    void handleMessage(GstMessage* message);
    bool waitUntilRunning();
    int abortRun(int result);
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
    bool mStarting = false; // PLAYING was requested; a late message of an earlier run counts for nothing
    bool mFailed = false;   // an ERROR came since then
    bool mStreamStarted = false;
    bool mEosReceived = false;
};

} // namespace QVXSDK
