#include "Doldraven/mainwindow/OnAir/OnAirLights.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StreamMonitor.h"

void OnAirLights::update(const DeviceRecordStatus& cards, const QList<int>& remainingSeconds)
{
    CSceneManager* scenes = CSceneManager::singleton();
    const bool devicesRecord = scenes->isAnyDeviceRecording();
    if (!m_messages.offersFolder()) m_besideStream = m_stream.link() != StreamLink::None;
    m_recorder = currentRecorder(cards.bIsSdRecording, devicesRecord);
    const bool program = m_recorder == Recorder::Program || m_recorder == Recorder::EarlierProgram;
    const bool usesCards =
        cards.bIsSdRecording || m_recorder == Recorder::Cards || (program && m_record.cards().areWanted());

    const Lights lights = lightsFor(m_record.isRunning() || devicesRecord, m_stream.link(),
                                    program ? m_record.storageLevel() : StorageState::Enough,
                                    usesCards ? judgeCards(cards, remainingSeconds) : CardState::Fine);
    scenes->setAllDeviceLed(lights.led);
    scenes->setAllDeviceLedPattern(lights.pattern);
}

OnAirLights::Recorder OnAirLights::currentRecorder(bool cardsRecord, bool devicesRecord) const
{
    if (m_record.state() != OutputState::Idle) return Recorder::Program;
    // While a stream goes on, a recording that was refused counts until the user has read why.
    if (m_stream.link() != StreamLink::None)
        return m_besideStream && m_messages.offersFolder() ? Recorder::Program : Recorder::None;
    // The cards that took part can end after the file.
    if (m_recorder == Recorder::Program) return devicesRecord ? m_recorder : Recorder::EarlierProgram;
    if (devicesRecord) return cardsRecord ? Recorder::Cards : Recorder::None;
    // A recording that a full SD card refuses never leaves the idle state.
    return m_messages.offersFolder() ? Recorder::EarlierProgram : m_recorder;
}
