#include "Doldraven/mainwindow/OnAir/SaveFolder.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"

void SaveFolder::prepare(Reported reported)
{
    m_worker.post(
        [base = GlobalSettingController::getInstance()->getSnapshotPath()] {
            Report report{base};
            if (Tool::ensureVireocastPath(report.path)) report.freeMb = Tool::getFreeSpaceMb(report.path);
            return report;
        },
        std::move(reported));
}

void SaveFolder::measure(const QString& path, Reported reported)
{
    if (m_worker.isIdle())
        m_worker.post([path] { return Report{path, Tool::getFreeSpaceMb(path)}; }, std::move(reported));
}
