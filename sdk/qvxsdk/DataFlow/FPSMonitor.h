// Counts the buffers at a pad and reports the rate once a second through the graph's callback queue.
#pragma once
#include "qvxsdk/Pipeline/CallbackQueue.h"
#include <gst/gst.h>
#include <qvxsdk/Source/QvxSourceProperty.h>

namespace QVXSDK::DataFlow {

class FPSMonitor {
public:
    FPSMonitor(CallbackQueue& queue, CallbackQueue::Owner owner);
    ~FPSMonitor();
    // After disabling, no new report starts; CallbackQueue::finish waits for a running one.
    void setCallback(const QvxFeature<Source::QvxSourceFPS>& info, int sourceId);
    void attach(GstPad* pad);
    void detach();
    bool isAttached() const;

private:
    struct State;
    const std::unique_ptr<State> mState;
};

} // namespace QVXSDK::DataFlow
