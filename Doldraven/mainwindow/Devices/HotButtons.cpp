#include "Doldraven/mainwindow/Devices/HotButtons.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DevicePolls.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "ui/AutoLogger.h"

HotButtons::HotButtons(OnAir& onAir) : m_onAir(onAir)
{
    const CHotBtnPoolThread* buttons = DeviceManager::singleton()->hotButtons();
    connect(buttons, &CHotBtnPoolThread::hotBtnShortClick, this, &HotButtons::receiveShortClick);
    connect(buttons, &CHotBtnPoolThread::hotBtnLongClick, this, &HotButtons::closeRequested);
}

void HotButtons::receiveShortClick(const QString& deviceId, int type)
{
    UI_LOG(Info) << "hot button of" << deviceId << "type =" << type;
    if (!m_onAir.isReady()) return;
    if (type == CHotBtnPoolThread::Record) toggleRecording();
    if (type == CHotBtnPoolThread::Stream) toggleStream();
}

void HotButtons::toggleRecording()
{
    if (m_onAir.isRecording()) return m_onAir.record().finish();
    auto* scenes = CSceneManager::singleton();
    DeviceRecordStatus status;
    QMap<QString, int> remainTimes;
    if (scenes->checkOutputGraphDeviceStatus(status, remainTimes) && status.bHasDevice &&
        status.bIsSdRecording)
        scenes->startOutputGraphDeviceRecord(false);
    else
        m_onAir.record().startWithoutQuestion();
}

void HotButtons::toggleStream()
{
    if (m_onAir.isStreaming())
        m_onAir.stream().stop();
    else
        m_onAir.stream().checkStreamPlatformAndStartQuickly();
}
