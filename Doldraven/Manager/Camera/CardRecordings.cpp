#include "Doldraven/Manager/Camera/CardRecordings.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/Device/DevicePolls.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "ui/AutoLogger.h"

using namespace std::chrono_literals;

namespace {

constexpr int MinimumSeconds = 60;

DeviceControllerPtr controllerOf(const QString& deviceId)
{
    return DeviceManager::singleton()->getDeviceController(deviceId);
}

} // namespace

CardRecordings::CardRecordings()
{
    connect(&CameraHub::instance(), &CameraHub::opened, this, &CardRecordings::onOpened);
    connect(&CameraHub::instance(), &CameraHub::released, this, &CardRecordings::onReleased);
    const DeviceManager* const devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::sourceStateChange, this, &CardRecordings::read);
    connect(devices, &DeviceManager::deviceChange, this, [this](bool insert, auto, const QString& deviceId) {
        if (!insert && m_cards.remove(deviceId)) emit changed();
    });
    // The user waits for a card that was just inserted.
    connect(devices->hotButtons(), &CHotBtnPoolThread::sdCardDetected, this, [this] {
        for (const QString& deviceId : m_cards.keys()) read(deviceId);
    });
    m_poll.setInterval(3s);
    m_poll.callOnTimeout(this, [this] {
        if (m_cards.isEmpty()) m_poll.stop();
        for (const QString& deviceId : m_cards.keys())
            if (m_cards[deviceId].pendingReads == 0) read(deviceId);
    });
}

DeviceRecordStatus CardRecordings::status(QMap<QString, int>& remainTimes, const QString& deviceId,
                                          const QString& excludeDeviceId) const
{
    DeviceRecordStatus status;
    remainTimes.clear();
    for (const auto& [id, card] : m_cards.asKeyValueRange()) {
        if (id == excludeDeviceId || (!deviceId.isEmpty() && id != deviceId)) continue;
        status.bHasDevice = true;
        const auto& [valid, state, remainingSeconds] = card.reading;
        if (!valid) continue;
        status.bHasSdCard &= state.sdCardPresent;
        status.bIsSdFormatMatch &= !state.sdCardPresent || state.sdCardReady;
        status.bIsSdRecording |= state.recording;
        status.bIsSdCardFail |= state.indicator6;
        status.bIsSdCardSpaceEnough &= remainingSeconds >= MinimumSeconds;
        remainTimes.insert(id, remainingSeconds);
    }
    return status;
}

std::optional<DeviceRecordState> CardRecordings::state(const QString& deviceId) const
{
    const auto card = m_cards.find(deviceId);
    if (card == m_cards.end()) return std::nullopt;
    const bool recording = card->reading.state.recording;
    return DeviceRecordState{recording, recording ? card->sinceStart.elapsed() : 0,
                             card->reading.valid ? card->reading.remainingSeconds : -1};
}

void CardRecordings::setRecording(bool record, const QString& deviceId)
{
    if (deviceId.isEmpty()) m_allWanted = record;
    for (const QString& id : m_cards.keys())
        if (deviceId.isEmpty() || id == deviceId) command(id, record);
}

void CardRecordings::checkRecorders()
{
    for (const Camera* camera : CameraHub::instance().openCameras()) {
        const QString deviceId = camera->deviceId();
        const DeviceControllerPtr device = controllerOf(deviceId);
        if (!device || m_cards.value(deviceId).reading.state.recording) continue;
        device->post(
            [info = camera->info()](DeviceController& box) { return RecorderSettings::read(box, info); },
            this,
            [this, deviceId, before = camera->opened().recorder](const RecorderSettings& now) {
                if ((now.format > 0 && now.format != before.format) ||
                    (now.quality >= 0 && before.quality >= 0 && now.quality != before.quality))
                    emit recorderChanged(deviceId);
            });
    }
}

void CardRecordings::onOpened(const QString& deviceId)
{
    if (!CameraHub::instance().camera(deviceId).info().bSupportPcFree) return;
    const bool resume = m_cards[deviceId].wanted || m_allWanted;
    resume ? command(deviceId, true) : read(deviceId);
    m_poll.start();
}

void CardRecordings::onReleased(const QString& deviceId)
{
    if (!m_cards.contains(deviceId)) return;
    command(deviceId, false);
    m_cards.remove(deviceId);
    emit changed();
}

void CardRecordings::command(const QString& deviceId, bool record)
{
    const DeviceControllerPtr device = controllerOf(deviceId);
    if (!device) return;
    m_cards[deviceId].wanted = record;
    device->post(
        [record, format = CameraHub::instance().camera(deviceId).mode().format](DeviceController& box) {
            if (!box.startRecord(record, format)) UI_LOG(Error) << "The device refused startRecord" << record;
        });
    read(deviceId);
}

void CardRecordings::read(const QString& deviceId)
{
    const DeviceControllerPtr device = m_cards.contains(deviceId) ? controllerOf(deviceId) : nullptr;
    if (!device) return;
    ++m_cards[deviceId].pendingReads;
    device->post(
        [mode = CameraHub::instance().camera(deviceId).mode()](DeviceController& box) {
            Reading reading;
            reading.valid = box.getSourceStateInfo(reading.state);
            if (reading.valid)
                reading.remainingSeconds = box.getTk208SdRecordRemainTime(
                    mode.resolution.width(), mode.resolution.height(),
                    mode.fps.width() / std::max(mode.fps.height(), 1), int(reading.state.sdCardFreeSpace));
            return reading;
        },
        this, [this, deviceId](const Reading& reading) { onRead(deviceId, reading); });
}

void CardRecordings::onRead(const QString& deviceId, const Reading& reading)
{
    const auto card = m_cards.find(deviceId);
    if (card == m_cards.end()) return;
    card->pendingReads = std::max(card->pendingReads - 1, 0);
    if (!reading.valid) return;
    const auto facts = [](const Reading& r) {
        return std::tuple(r.valid, r.state.recording, r.state.sdCardPresent, r.state.sdCardReady,
                          r.state.indicator6, r.remainingSeconds);
    };
    const Reading before = std::exchange(card->reading, reading);
    if (reading.state.recording && !before.state.recording) card->sinceStart.start();
    if (!reading.state.recording && card->pendingReads == 0) card->wanted = false;
    if (facts(before) != facts(reading)) emit changed();
}
