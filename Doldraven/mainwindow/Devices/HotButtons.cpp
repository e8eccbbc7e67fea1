#include "Doldraven/mainwindow/Devices/HotButtons.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DevicePolls.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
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
    if (type == CHotBtnPoolThread::Stream) m_onAir.toggleStream();
    if (type != CHotBtnPoolThread::Record) return;
    if (m_onAir.isRecording() || !stopCardRecording()) m_onAir.toggleRecording();
}

// A recording that only the devices make, each on its own card.
bool HotButtons::stopCardRecording()
{
    auto* scenes = CSceneManager::singleton();
    DeviceRecordStatus status;
    QMap<QString, int> remainTimes;
    const bool runs = scenes->checkOutputGraphDeviceStatus(status, remainTimes) && status.bHasDevice &&
                      status.bIsSdRecording;
    if (runs) scenes->startOutputGraphDeviceRecord(false);
    return runs;
}
