// Downloads files behind a modal dialog with a progress bar and a way to cancel.
//
//   DownloadFileDialog::start(this, {{.url = package, .folder = downloads}}, [this](const Outcome& outcome) {
//       if (outcome.code == DownloadFileDialog::Success) install(outcome.files.first());
//   });
//
// It shows no messages of its own: the caller tells the user about a failure.
#pragma once
#include "ui/FramelessDialog.h"
#include "web/downloadFunction.h"
#include <functional>

class QProgressBar;

class DownloadFileDialog : public FramelessDialog {
    Q_OBJECT
public:
    enum Code {
        Success = 0,
        Cancelled = -1, // also by Escape
        NoConnection = -2,
        ServerFailure = -3,
    };
    struct Outcome {
        Code code = Cancelled;
        QList<DownloadFile> files;
        QString failure; // why, as a sentence for the user
    };

    // Returns at once. `done` is called once, unless `parent` is destroyed before.
    static void start(QWidget* parent, const QList<DownloadFile>& files,
                      std::function<void(const Outcome&)> done);

private:
    explicit DownloadFileDialog(QWidget* parent);

    downloadFunction m_downloader;
    QProgressBar* m_progressBar;
};
