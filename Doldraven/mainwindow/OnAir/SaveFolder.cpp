#include "Doldraven/mainwindow/OnAir/SaveFolder.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Background.h"
#include <filesystem>

void SaveFolder::prepare(Reported reported)
{
    Background::later(
        [base = GlobalSettingController::getInstance()->getSnapshotPath()] {
            Report report{base};
            if (Tool::ensureVireocastPath(report.path)) report.freeMb = Tool::getFreeSpaceMb(report.path);
            return report;
        },
        &m_receiver, std::move(reported));
}

void SaveFolder::measure(const QString& file, Reported reported)
{
    Background::later(
        [file] {
            const QString folder = QFileInfo(file).path();
            // Any other error may pass, such as that of a network drive.
            std::error_code error;
            const auto type = std::filesystem::status(file.toStdString(), error).type();
            return Report{folder, Tool::getFreeSpaceMb(folder),
                          type == std::filesystem::file_type::not_found};
        },
        &m_receiver, std::move(reported));
}

void SaveFolder::remove(const QStringList& files)
{
    Background::threads().start([files] {
        for (const QString& file : files) QFile::remove(file);
    });
}
