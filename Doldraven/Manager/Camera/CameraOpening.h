// The steps of opening a camera that talk to the device. They block, so they run on a worker.
#pragma once
#include "Doldraven/Manager/Camera/CaptureRules.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include <qvxsdk/QvxResult.h>

class SdkGraph;

// What the recorder inside a device is set to; -1 for what the device does not have or tell.
struct RecorderSettings {
    int format = -1; // a QvxVideoFormat
    int quality = -1;

    static RecorderSettings read(DeviceController& device, const DeviceInfoController& info);
};

struct OpenedCamera {
    QVXSDK::QvxResult result = QVXSDK::FAILED;
    int sourceId = -1;
    CaptureMode mode;
    RecorderSettings recorder;
    bool hdrPassThrough = false;
};

// Adds the device to the graph, invisibly.
OpenedCamera openCamera(SdkGraph& graph, const QString& deviceId, const DeviceInfoController& info,
                        CaptureRules::Request request);
