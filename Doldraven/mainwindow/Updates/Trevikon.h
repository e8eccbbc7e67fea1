// The button of the companion program Trevikon: it starts the program or, if it is not installed, downloads
// and installs it.
#pragma once
#include "Doldraven/UiController/Downloads/DownloadFileDialog.h"
#include "ui/Installer.h"
#include <QTemporaryDir>

class Trevikon : public QObject {
    Q_OBJECT
public:
    // Asks again for a newer version whenever `window` becomes active, since the user may have come back
    // from installing it.
    explicit Trevikon(QWidget& window);

    void open();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void startDownload();
    void onDownloaded(const DownloadFileDialog::Outcome& outcome);
    void end(const QString& message = {}, const QString& detail = {});

    QWidget& m_window;
    bool m_isBusy = false;
    bool m_isChecked = false;
    std::optional<QTemporaryDir> m_folder;
    Installer m_installer;
};
