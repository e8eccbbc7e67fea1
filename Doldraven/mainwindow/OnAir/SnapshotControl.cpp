#include "Doldraven/mainwindow/OnAir/SnapshotControl.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "ui/AutoLogger.h"
#include <algorithm>

SnapshotControl::SnapshotControl(OnAirMessages& messages) : m_messages(messages)
{
    connect(CSceneManager::singleton(), &CSceneManager::snapshotFinished, this,
            &SnapshotControl::onSnapshotFinished);
}

void SnapshotControl::take()
{
    AutoLogger trace("SnapshotControl::take");
    const bool voiceMode = storedRecordSettings(false).audioOnly;
    if (voiceMode) return;
    Ga4Library::getInstance()->sendClickEvent("SnapShot");
    m_saveFolder.prepare([this](const SaveFolder::Report& report) {
        report.freeMb < 0 ? m_messages.showRecordPathErrorMsg() : takeInto(report.path);
    });
}

void SnapshotControl::takeInto(const QString& folder)
{
    CSceneManager* scenes = CSceneManager::singleton();
    QStringList graphIds{scenes->getCurrenMainGraphId()};
    QStringList paths{timestampedPath(folder, QDateTime::currentDateTime(), "png")};
    if (scenes->getMainGraphVertical() && scenes->getIsRecordVertical()) {
        graphIds.append(CSceneManager::toVerticalGraphId(graphIds.first()));
        paths.append(makeVerticalFilePath(paths.first()));
    }

    m_requests.append({folder, paths, paths.size()});
    for (int i = 0; i < paths.size(); ++i)
        if (!scenes->takeGraphSnapShot(graphIds[i], paths[i])) onSnapshotFinished(paths[i], false);
}

void SnapshotControl::onSnapshotFinished(const QString& path, bool success)
{
    const auto found = std::ranges::find_if(
        m_requests, [&](const Request& request) { return request.paths.contains(path); });
    if (found == m_requests.end()) return;
    found->failed |= !success;
    if (--found->pending > 0) return;

    const Request request = m_requests.takeAt(found - m_requests.begin());
    if (!request.failed) return m_messages.showSavedNotice(request.folder);
    UI_LOG(Error) << "take output graph snapshot fail";
    m_saveFolder.remove(request.paths);
    m_messages.showFailure("LAB_SNAPSHOT_FAILED");
}
