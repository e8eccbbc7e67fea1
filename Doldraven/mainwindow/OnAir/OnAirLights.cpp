#include "Doldraven/mainwindow/OnAir/OnAirLights.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StreamMonitor.h"

void OnAirLights::update(const DeviceRecordStatus& cards, const QList<int>& remainingSeconds)
{
    CSceneManager* scenes = CSceneManager::singleton();
    const bool devicesRecord = scenes->isAnyDeviceRecording();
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

OnAirLights::Recorder OnAirLights::currentRecorder(bool cardsRecord, bool devicesRecord)
{
    const bool othersRun = m_stream.link() != StreamLink::None || devicesRecord;
    const bool isRefused = m_messages.offersFolder();
    m_besideOthers = othersRun && (m_besideOthers || !isRefused);

    if (m_record.state() != OutputState::Idle) return Recorder::Program;
    // The cards that took part can end after the file.
    if (m_recorder == Recorder::Program && cardsRecord && m_record.cards().areWanted()) return m_recorder;
    // While something else goes on, a recording that was refused counts until the user has read why.
    if (othersRun && isRefused && m_besideOthers) return Recorder::EarlierProgram;
    if (othersRun) return cardsRecord ? Recorder::Cards : Recorder::None;
    // A recording that a full SD card refuses never leaves the idle state.
    return isRefused || m_recorder == Recorder::Program ? Recorder::EarlierProgram : m_recorder;
}
