#include "Doldraven/UiController/Streaming/AccountLinkRow.h"

#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>

namespace {

constexpr int MAX_WAIT_SECONDS = 180;
constexpr int PROGRESS_STEP = 20;

} // namespace

AccountLinkRow::AccountLinkRow()
{
    QBoxLayout* rows = Build::column(this);
    m_connectRow = Build::add<QWidget>(rows, "widgetConnectBtn");
    const QPushButton* connectButton =
        Build::addButton(Build::column(m_connectRow), "btnConnect", "LAB_STREAM_ACCOUNT");

    m_waitRow = Build::add<QWidget>(rows, "widgetWait");
    QBoxLayout* waitRows = Build::column(m_waitRow, {}, 8);
    Texts::bind(Build::add<QLabel>(waitRows, "lbWait", "fieldName"), "LAB_STREAM_LINKING");
    QBoxLayout* wait = Build::row(Build::add<QWidget>(waitRows, "waitControls"), {}, 12);
    m_progress = Build::add<QProgressBar>(wait, "progressBar");
    m_progress->setTextVisible(false);
    wait->setStretchFactor(m_progress, 1);
    const QPushButton* stopButton = Build::addButton(wait, "btnStop", "LAB_CANCEL");
    m_waitRow->hide();

    connect(connectButton, &QPushButton::clicked, this, &AccountLinkRow::start);
    connect(stopButton, &QPushButton::clicked, this, &AccountLinkRow::stop);
    m_waitTimer.setInterval(1000);
    m_waitTimer.callOnTimeout(this, &AccountLinkRow::setProgressbarValue);
}

void AccountLinkRow::setTarget(CDN_TYPE type, const QString& id)
{
    stop();
    m_type = type;
    m_targetId = id;
}

void AccountLinkRow::start()
{
    m_link = std::make_unique<QObject>();
    m_waitSeconds = 0;
    m_progress->setValue(0);
    m_waitTimer.start();
    m_waitRow->show(); // first, so that it takes over the keyboard
    m_connectRow->hide();
    emit linking(true);
    CorvellCloud::getInstance()->loginThirdPartyRequestId(m_type, m_targetId,
                                                          {m_link.get(), [this](const CloudResult& result) {
                                                               stop();
                                                               emit connectFinish(result);
                                                           }});
}

void AccountLinkRow::stop()
{
    if (!m_link) return;
    m_link.reset();
    m_waitTimer.stop();
    m_waitRow->hide();
    m_connectRow->show();
    emit linking(false);
}

void AccountLinkRow::setProgressbarValue()
{
    m_progress->setValue((m_progress->value() + PROGRESS_STEP) % (m_progress->maximum() + PROGRESS_STEP));
    if (++m_waitSeconds > MAX_WAIT_SECONDS)
        CorvellCloud::getInstance()->finishQuery(CloudResult::LinkTimeout, CloudResult::LinkTimeout, true);
}
