#include "Doldraven/Manager/Output/StoredQuality.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

RecordSettings storedRecordQuality()
{
    const GlobalSettingController& store = *GlobalSettingController::getInstance();
    return {.videoFormat = store.getRecordVideoFormat(),
            .videoBitrate = store.getRecordVideoBitrate(),
            .gopSeconds = store.getRecordGop(),
            .h264Profile = store.getRecordH264Config(),
            .nvidiaPreset = store.getRecordNvPreset(),
            .audioBitrate = store.getRecordAudioBitrate()};
}
