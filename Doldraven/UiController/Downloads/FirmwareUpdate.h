// Takes the user from an offered firmware to its update program.
//
//   FirmwareUpdate::start(window(), offer);
//
// It asks for a folder, downloads the package into a new folder there, checks it and enters it into the
// download history. If the package has an update program for Linux ("*.run"), that must carry the publisher's
// signature and runs once Vireocast has closed, if the user agrees. If it is for another system, the user is
// offered its folder. A package that is refused or does not arrive is removed.
#pragma once
#include "Doldraven/UiController/Downloads/DownloadFileDialog.h"
#include "platform/trust/trust.h"

class MessageDialog;

struct FirmwareOffer {
    QString devicePath;
    QString deviceName;  // its name in the download history
    QString productName; // as the user knows it
    QString iconType;    // a HistoryObject::type
    QString version;
    QString url;
};

class FirmwareUpdate : public QObject {
public:
    // Returns at once. Closes `window` in the end if the user agrees.
    static void start(QWidget* window, const FirmwareOffer& offer);

private:
    struct Check {
        QString program; // empty if there is none that is known
        bool runsHere = false;
        vc::trust::Verdict verdict = vc::trust::Verdict::NoFile;
        bool isDeviceOccupied = false;

        bool isRefused() const;
    };

    FirmwareUpdate(QWidget* window, const FirmwareOffer& offer);
    ~FirmwareUpdate() override;

    static Check examine(const QString& folder, const QString& devicePath);

    void download(const QString& folder);
    void downloadPackage();
    void onDownloaded(const DownloadFileDialog::Outcome& outcome);
    void onChecked(const Check& check);
    void offerProgram(const Check& check);
    void offerFolder(const Check& check);
    void addToHistory(const Check& check) const;
    // A message that ends the update when it is closed.
    MessageDialog* showLast(const QString& text, const QString& detail, const char* primaryId,
                            const char* cancelId = nullptr);

    QWidget* const m_window;
    const FirmwareOffer m_offer;
    QString m_folder;  // ours alone
    QString m_package; // the downloaded file in it
    bool m_isAccepted = false;
};
