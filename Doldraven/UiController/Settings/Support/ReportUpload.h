// Posts a form and gives up only when there is no hope. A slow line may take as long as it needs: while
// nothing moves, the server is asked for a sign of life, and the upload ends when that fails too. It also
// ends after 150 seconds without any progress, which is how long the server may take to answer once it has
// everything.
//
//   auto* upload = new ReportUpload(address, vc::fetch::form(fields), this);
//   connect(upload, &ReportUpload::finished, this, [](const vc::fetch::Result& result) { … });
//
// It starts at once, emits finished() once and then deletes itself. Deleting it earlier cancels the upload.
#pragma once
#include "ui/WebRequest.h"
#include <QPointer>
#include <QTimer>
#include <QUrl>

class ReportUpload : public QObject {
    Q_OBJECT
public:
    // `patience` is how long nothing may move before the server is asked, and how long it has to answer.
    ReportUpload(const QString& address, std::string form, QObject* parent,
                 std::chrono::milliseconds patience = std::chrono::seconds(10));

signals:
    void progress(int percent);
    void finished(const vc::fetch::Result& result);

private:
    void askServer();
    void end(const vc::fetch::Result& result);

    const QUrl m_address;
    QPointer<WebRequest> m_request;
    QPointer<WebRequest> m_question;
    QTimer m_quiet;
};
