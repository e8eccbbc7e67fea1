#include "Doldraven/Manager/Camera/SourceRecordings.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/Camera/CameraSource.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Output/StorageState.h"
#include "Doldraven/Manager/Output/StoredQuality.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include <QDateTime>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;
using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds LagWarningInterval = 3s;

const GlobalSettingController& store()
{
    return *GlobalSettingController::getInstance();
}

QList<Camera*> recordable(const QString& deviceId)
{
    QList<Camera*> cameras = CameraHub::instance().openCameras(deviceId);
    cameras.removeIf([](const Camera* camera) {
        return !camera->info().bVrrToolBar && !camera->info().bSourceRecToolBar;
    });
    return cameras;
}

RecordSettings recordSettings(const SourceRecordings::Format& format, bool hdr)
{
    RecordSettings settings = storedRecordQuality();
    settings.hdr = hdr;
    settings.mode = {format.resolution, format.frameRate.width() / std::max(format.frameRate.height(), 1)};
    settings.audioChannels = format.audioChannels;
    return settings;
}

struct FileState {
    Encoder::QvxEncoderStats encoder;
    bool hasGap = false;
};

// Blocks. Returns 0 or a code of SourceRecordings::Done.
int startFile(const Source::Controller::QvxVideoSourceController* camera, RecordSettings settings,
              QvxFrameRate rate, QString folder, const QString& fileName)
{
    const SupportedEncoders encoders = SupportedEncoders::query();
    EncoderPlan plan = planRecordEncoder(encoders, settings);
    if (plan.result.code == OutputResult::NoHdrEncoder) {
        settings.hdr = false;
        plan = planRecordEncoder(encoders, settings);
    }
    if (!plan.result.ok()) return plan.result.code;
    if (!camera) return SourceRecordings::Failed;
    if (!Tool::ensureVireocastPath(folder)) return SourceRecordings::NoFolder;
    const StorageState::Level storage = judgeStorage(Tool::getFreeSpaceMb(folder), 0).level;
    if (storage == StorageState::Missing) return SourceRecordings::NoFolder;
    if (storage == StorageState::Full) return SourceRecordings::StorageFull;

    plan.param.mVideoProfile.mFrameRate = rate;
    Encoder::QvxAdvancedNVENCParam nvidia(plan.param.mVideoProfile.mEncoder);
    nvidia.mPreset = plan.nvidiaPreset;
    Sink::QvxRecordParam file;
    file.mFileFormat = Sink::RECORD_FORMAT_MP4;
    file.mOutputPath = toQvxWString(folder + '/' + fileName);
    const QvxResult result = camera->startSourceRecord(plan.param, nvidia, file, true);
    if (result != SUCCESS) UI_LOG(Error) << "source record fail bStart = true res =" << result;
    return result == SUCCESS ? 0 : SourceRecordings::Failed;
}

// Whether the device passes a variable refresh rate on. Without `follow`, what it had before is restored.
void setFollowMode(const QString& deviceId, std::optional<bool> follow)
{
    const DeviceControllerPtr device = DeviceManager::singleton()->getDeviceController(deviceId);
    if (!device || !device->vendorController()) return;
    device->post([follow, store = SettingsGroup("Global/Vrr").child(deviceId)](DeviceController& box) {
        constexpr int NotSet = -1;
        const int saved = store.get("DeviceVrr", NotSet);
        bool now = false;
        if ((!follow && saved == NotSet) || box.vendorController()->getVRRFollowMode(now) != SUCCESS) return;
        if (!follow || saved == NotSet) store.set("DeviceVrr", follow ? int(now) : NotSet);
        const bool wanted = follow.value_or(saved != 0);
        if (wanted != now && box.vendorController()->setVRRFollowMode(wanted) != SUCCESS)
            UI_LOG(Error) << "Cannot set the VRR follow mode to" << wanted;
    });
}

} // namespace

// Collects the results of several sources, and reports when the last holder lets go.
class SourceRecordings::Outcome {
public:
    explicit Outcome(Done done) : m_done(std::move(done)) {}
    ~Outcome()
    {
        if (m_done)
            QMetaObject::invokeMethod(
                qApp, [done = std::move(m_done), code = m_code] { done(code); }, Qt::QueuedConnection);
    }
    void add(int code) { m_code = m_code ? m_code : code; }

private:
    Done m_done;
    int m_code = 0;
};

SourceRecordings::SourceRecordings()
{
    connect(&CameraHub::instance(), &CameraHub::closed, this, &SourceRecordings::onClosed);
    connect(&CameraHub::instance(), &CameraHub::opened, this, [this](const QString& deviceId) {
        if (recordable(deviceId).isEmpty()) return;
        m_tick.start(1s);
        check();
    });
    m_tick.callOnTimeout(this, &SourceRecordings::check);
    m_savingTick.setInterval(2s);
    m_savingTick.callOnTimeout(this, &SourceRecordings::stillSaving);
}

void SourceRecordings::start(const QString& deviceId, const Format& format, Done done)
{
    const auto outcome = std::make_shared<Outcome>(std::move(done));
    const QList<Camera*> cameras = recordable(deviceId);
    if (cameras.isEmpty()) outcome->add(OutputResult::NoGraph);
    const QString name = "SourceRecord_" + QDateTime::currentDateTime().toString("yyyyMMdd_hhmmss_zzz");
    for (const Camera* camera : cameras) {
        if (m_recordings.contains(camera->deviceId())) continue;
        // The number keeps the files of recordings that overlap apart.
        const QString suffix =
            m_recordings.isEmpty() ? QString() : QString("_%1").arg(m_recordings.size() + 1);
        startOne(*camera, format, name + suffix + ".mp4", outcome);
    }
}

void SourceRecordings::startOne(const Camera& camera, const Format& format, const QString& fileName,
                                const std::shared_ptr<Outcome>& outcome)
{
    const QString deviceId = camera.deviceId();
    const QvxFrameRate rate = format.vrr ? QvxFrameRate{0, 1}
                                         : QvxFrameRate{unsigned(format.frameRate.width()),
                                                        unsigned(std::max(format.frameRate.height(), 1))};
    if (camera.info().bVrrToolBar) setFollowMode(deviceId, format.vrr);
    const int number = ++m_lastNumber;
    m_recordings[deviceId] = {number, camera.mainSource(), camera.mainSource()->graphId(),
                              double(rate.mNumerator) / rate.mDenominator};
    camera.graph()->post(
        [=, sourceId = camera.opened().sourceId,
         settings = recordSettings(format, camera.opened().hdrPassThrough),
         folder = store().getSnapshotPath()](Graph::QvxGraph& api) {
            return startFile(Camera::controller(api, sourceId), settings, rate, folder, fileName);
        },
        this,
        [=, this, product = camera.info().strProductName](int code) {
            outcome->add(code);
            if (!isCurrent(deviceId, number)) return;
            if (code != 0) return onEnded(deviceId);
            m_recordings[deviceId].sinceStart.start();
            if (!format.vrr) Ga4Library::getInstance()->sendSourceRecordType(product, false);
            emit stateChanged(QString(m_recordings[deviceId].graphId), deviceId, true);
        });
}

void SourceRecordings::stop(const QString& deviceId, Done done)
{
    if (m_stops++ == 0) m_savingTick.start();
    const auto outcome = std::make_shared<Outcome>([self = QPointer(this), done = std::move(done)](int code) {
        if (self && --self->m_stops == 0) {
            self->m_savingTick.stop();
            emit self->saved();
        }
        if (done) done(code);
    });
    for (const Camera* camera : recordable(deviceId)) {
        if (!m_recordings.contains(camera->deviceId())) continue;
        camera->graph()->post(
            [sourceId = camera->opened().sourceId](Graph::QvxGraph& api) {
                const auto saved = std::make_shared<std::future<QvxResult>>();
                const auto* const source = Camera::controller(api, sourceId);
                const QvxResult result = source ? source->stopSourceRecord(*saved) : UNKNOWN_SOURCE_ID;
                return [=] { return result == SUCCESS ? saved->get() : result; };
            },
            this, [this, outcome](const auto& waitForDisk) { // for which the graph has no time
                Background::later(waitForDisk, this, [outcome](QvxResult result) {
                    if (result == SUCCESS) return;
                    UI_LOG(Error) << "source record fail bStart = false res =" << result;
                    outcome->add(result == OPERATION_FAILED ? Incomplete : Failed);
                });
            });
        onEnded(camera->deviceId());
    }
}

void SourceRecordings::onEnded(const QString& deviceId)
{
    if (!m_recordings.contains(deviceId)) return;
    const Recording recording = m_recordings.take(deviceId);
    setFollowMode(deviceId, std::nullopt);
    if (recording.sinceStart.isValid()) emit stateChanged(recording.graphId, deviceId, false);
}

void SourceRecordings::onClosed(const QString& deviceId)
{
    const Recording recording = m_recordings.value(deviceId);
    onEnded(deviceId);
    // When the user removes the source, or the scenes are unloaded, the source has left its device by now.
    if (recording.sinceStart.isValid() &&
        CameraHub::instance().camera(deviceId).mainSource() == recording.source)
        emit interrupted(recording.graphId, deviceId);
}

VrrRecordStatus SourceRecordings::status(QMap<QString, int>& remainTimes, const QString& deviceId,
                                         const QString& excludeDeviceId) const
{
    VrrRecordStatus status;
    remainTimes.clear();
    for (const Camera* camera : recordable(deviceId)) {
        if (camera->deviceId() == excludeDeviceId) continue;
        status.bIsRecording |= m_recordings.contains(camera->deviceId());
        if (!m_freeMb) continue;
        const StorageState storage = judgeStorage(*m_freeMb, store().getRecordVideoBitrate());
        if (storage.level == StorageState::Missing) continue; // the first recording creates the folder
        status.bIsSpaceEnough = storage.level != StorageState::Full;
        status.bIsRecordTimeLow = storage.level == StorageState::Low || storage.level == StorageState::Full;
        remainTimes.insert(camera->deviceId(), storage.remainingSeconds);
    }
    return status;
}

DeviceRecordState SourceRecordings::state(const QString& deviceId) const
{
    QMap<QString, int> remainTimes;
    status(remainTimes, deviceId);
    const QElapsedTimer sinceStart = m_recordings.value(deviceId).sinceStart;
    return {sinceStart.isValid(), sinceStart.isValid() ? sinceStart.elapsed() : 0,
            remainTimes.value(deviceId, -1)};
}

void SourceRecordings::check()
{
    const QList<Camera*> cameras = recordable({});
    if (cameras.isEmpty()) return m_tick.stop();
    for (const Camera* camera : cameras)
        if (m_recordings.value(camera->deviceId()).sinceStart.isValid()) checkFile(*camera);
    if (std::exchange(m_isMeasuring, true)) return;
    Background::later([folder = store().getSnapshotPath()] { return Tool::getFreeSpaceMb(folder); }, this,
                      [this](double freeMb) {
                          m_isMeasuring = false;
                          m_freeMb = freeMb;
                          if (judgeStorage(freeMb, 0).level == StorageState::Full) abort({});
                      });
}

void SourceRecordings::checkFile(const Camera& camera)
{
    const QString deviceId = camera.deviceId();
    camera.graph()->post(
        [sourceId = camera.opened().sourceId](Graph::QvxGraph& api) {
            FileState state;
            const auto* const source = Camera::controller(api, sourceId);
            const bool isWritten = source && source->getSourceRecordEncoderStats(state.encoder) == SUCCESS &&
                                   source->getSourceRecordGapState(state.hasGap) == SUCCESS;
            return isWritten ? std::optional(state) : std::nullopt;
        },
        this,
        [this, deviceId, number = m_recordings[deviceId].number](const auto& state) {
            if (!isCurrent(deviceId, number)) return;
            if (!state) return abort(deviceId);
            Recording& recording = m_recordings[deviceId];
            if (state->hasGap && !std::exchange(recording.hasGap, true)) emit lostData();
            if (recording.expectedFps <= 0 || !recording.lag.check(state->encoder, recording.expectedFps, 1))
                return;
            if (m_sinceLagWarning.isValid() && !m_sinceLagWarning.hasExpired(LagWarningInterval.count()))
                return;
            m_sinceLagWarning.start();
            emit lagging();
        });
}

void SourceRecordings::abort(const QString& deviceId)
{
    if (m_recordings.isEmpty()) return;
    UI_LOG(Error) << "A source recording cannot go on";
    stop(deviceId, {});
    emit aborted();
}

bool SourceRecordings::isCurrent(const QString& deviceId, int number) const
{
    return m_recordings.value(deviceId).number == number;
}
