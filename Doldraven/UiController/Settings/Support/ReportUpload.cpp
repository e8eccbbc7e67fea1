#include "Doldraven/UiController/Settings/Support/ReportUpload.h"

using namespace std::chrono_literals;
using vc::fetch::Result;

ReportUpload::ReportUpload(const QString& address, std::string form, QObject* parent,
                           std::chrono::milliseconds patience)
    : QObject(parent), m_address(address)
{
    const auto size = std::int64_t(form.size());
    m_request = new WebRequest({.url = address.toStdString(),
                                .headers = {vc::fetch::formType},
                                .body = std::move(form),
                                .stallTimeout = 150s},
                               this);
    connect(m_request, &WebRequest::finished, this, &ReportUpload::end);
    connect(m_request, &WebRequest::progress, this, [this, size](const vc::fetch::Progress& now) {
        if (m_question) m_question->cancel();
        // A server that has everything may be too busy with it to answer anybody.
        if (now.sent < size)
            m_quiet.start();
        else
            m_quiet.stop();
        emit progress(int(100 * now.sent / size));
    });
    m_quiet.setSingleShot(true);
    m_quiet.setInterval(patience);
    connect(&m_quiet, &QTimer::timeout, this, &ReportUpload::askServer);
    m_quiet.start();
}

void ReportUpload::askServer()
{
    // Not the address of the reports: an empty request there might file an empty report.
    m_question = new WebRequest({.url = m_address.resolved(QUrl("/")).toString().toStdString(),
                                 .headers = {{"Range", "bytes=0-1"}},
                                 .totalTimeout = m_quiet.intervalAsDuration()},
                                this);
    connect(m_question, &WebRequest::finished, this, [this](const Result& answer) {
        // Any response will do, even an error page.
        if (answer.status != 0) return m_quiet.start();
        m_request->cancel();
        end(answer);
    });
}

void ReportUpload::end(const Result& result)
{
    m_quiet.stop();
    if (m_question) m_question->cancel();
    deleteLater();
    emit finished(result);
}
