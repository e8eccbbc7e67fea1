#include "Doldraven/mainwindow/OnAir/StreamMonitor.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/mainwindow/OnAir/TimeDisplay.h"
#include "ui/Clicks.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QPushButton>
#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr int statusColumn = 2;
constexpr int rateColumn = 3;
constexpr auto snoozeTime = 30s;
constexpr auto safeTime = 2s;
// The rate is measured over two seconds, and a stream begins with what the encoder had ready by then.
constexpr auto settlingTime = 4s;

QString rateText(const StreamTargetInfo& target)
{
    return QString::number(target.dCurrentRate, 'g', 6) + QLatin1String(" kb");
}

} // namespace

StreamMonitor::StreamMonitor(StreamControl& control, QWidget* window) : m_control(control), m_window(window)
{
    m_tick.setInterval(500ms);
    m_tick.setTimerType(Qt::PreciseTimer);
    connect(&m_tick, &QTimer::timeout, this, &StreamMonitor::onTimeToCheckMultiStreamTime);
    connect(&control, &OutputControl::stateChanged, this, &StreamMonitor::onStateChanged);
}

void StreamMonitor::onStateChanged(OutputState state)
{
    emit timeChanged(0);
    emit qualityChanged(StreamQuality::Good);
    setLink(state == OutputState::Running ? StreamLink::Up : StreamLink::None);
    if (state == OutputState::Running) {
        m_clock.start();
        m_tick.start();
        m_statusSnooze = {};
        m_connected.clear();
        return;
    }
    m_tick.stop();
    // Deferred, because the stop may come from a button of the dialog.
    for (MessageDialog* dialog : {std::exchange(m_statusDialog, {}), std::exchange(m_infoDialog, {})}) {
        if (!dialog) continue;
        dialog->hide();
        dialog->deleteLater();
    }
}

void StreamMonitor::onTimeToCheckMultiStreamTime()
{
    const QList<StreamTargetInfo> targets = m_control.targets();
    if (targets.isEmpty() || m_clock.elapsed() >= TimeDisplay::limitMs) return m_control.stop();
    emit timeChanged(m_clock.elapsed());
    for (const StreamTargetInfo& target : targets)
        if (target.nStatus == StreamTargetInfo::Ok && !m_connected.contains(target.strId))
            m_connected.insert(target.strId, QDeadlineTimer(settlingTime));
    const auto failed = std::ranges::count(targets, StreamTargetInfo::Failed, &StreamTargetInfo::nStatus);
    setLink(failed ? StreamLink::Interrupted : StreamLink::Up);
    updateStatusDialog(targets);
    updateStreamQuality(targets);
}

void StreamMonitor::setLink(StreamLink link)
{
    if (std::exchange(m_link, link) != link) emit linkChanged();
}

QString StreamMonitor::statusText(const StreamTargetInfo& target) const
{
    if (target.nStatus == StreamTargetInfo::Ok) return uiText("LAB_OK");
    if (target.nStatus != StreamTargetInfo::Failed) return uiText("LAB_STREAM_LOAD");
    if (target.cause == StreamTargetInfo::Cause::Refused) return uiText("LAB_STREAM_REFUSED");
    if (target.cause == StreamTargetInfo::Cause::Encoder) return uiText("LAB_STREAM_ENCODER_FAILED");
    return uiText(m_connected.contains(target.strId) ? "LAB_STREAM_FAIL2_Q" : "LAB_STREAM_NOT_CONNECTED");
}

// Until a target has connected and its rate has settled, only a failure tells something.
StreamQuality StreamMonitor::qualityOf(const StreamTargetInfo& target) const
{
    const auto connected = m_connected.find(target.strId);
    const bool settled = connected != m_connected.end() && connected->hasExpired();
    return settled || target.nStatus == StreamTargetInfo::Failed ? streamQuality(target)
                                                                 : StreamQuality::Good;
}

void StreamMonitor::updateStatusDialog(const QList<StreamTargetInfo>& targets)
{
    const bool interrupted = m_link != StreamLink::Up;
    if (!m_statusDialog && interrupted) createStatusDialog(targets);
    if (!m_statusDialog) return;
    for (int row = 0; row < targets.size(); ++row)
        m_statusDialog->setTableItemText(row, statusColumn, statusText(targets[row]));
    // It stays when the streams are back, for a user who was away.
    if (!interrupted || !m_statusSnooze.hasExpired() || m_statusDialog->isVisible()) return;
    m_statusDialog->showWithoutInterrupting();
}

void StreamMonitor::createStatusDialog(const QList<StreamTargetInfo>& targets)
{
    MessageDialog* dialog = m_statusDialog = createTable("streamStatusDialog", MessageDialog::Table, targets);
    dialog->setTitle(PRODUCT_DISPLAY_NAME);
    Clicks::lockAtFirst(dialog->findChild<QPushButton*>("btnRed"), safeTime);
    const auto showAttempts = [this, dialog] {
        dialog->setText({}, m_link == StreamLink::Up ? QString() : uiText("LAB_STREAM_RECONNECTING"));
    };
    connect(this, &StreamMonitor::linkChanged, dialog, showAttempts);
    Texts::onLanguageChange(dialog, [dialog, showAttempts] {
        dialog->setButtonInfo(true, uiText("LAB_STOP_LIVE"), true, uiText("LAB_OK"));
        dialog->findChild<QPushButton*>("btnCancel")->setDefault(true);
        showAttempts();
    });
    connect(dialog, &QDialog::accepted, this, [this] { m_control.stop(); });
    connect(dialog, &QDialog::rejected, this, [this] { m_statusSnooze.setRemainingTime(snoozeTime); });
}

void StreamMonitor::updateStreamQuality(const QList<StreamTargetInfo>& targets)
{
    StreamQuality worst = StreamQuality::Good;
    for (int row = 0; row < targets.size(); ++row) {
        const StreamTargetInfo& target = targets[row];
        worst = std::max(worst, qualityOf(target));
        if (m_infoDialog)
            m_infoDialog->setTableItemStatus(row, {{statusColumn, QString::number(int(qualityOf(target)))},
                                                   {rateColumn, rateText(target)}});
    }
    emit qualityChanged(worst);
}

void StreamMonitor::showStreamInfo()
{
    Ga4Library::getInstance()->sendClickEvent("StreamDetail");
    if (!m_control.isRunning()) return;
    if (!m_infoDialog) {
        m_infoDialog = createTable("streamInfoDialog", MessageDialog::CompactTable, m_control.targets());
        m_infoDialog->setTitleId("LAB_STREAM_INFO_TITLE");
        Texts::onLanguageChange(m_infoDialog, [dialog = m_infoDialog.get()] {
            dialog->setButtonInfo(false, {}, true, uiText("LAB_OK"));
        });
    }
    m_infoDialog->show();
}

MessageDialog* StreamMonitor::createTable(const char* name, int mode, const QList<StreamTargetInfo>& targets)
{
    const bool compact = mode == MessageDialog::CompactTable;
    auto* dialog = new MessageDialog(m_window);
    dialog->setObjectName(name);
    dialog->setModal(false);
    dialog->setMode(mode);
    dialog->setText({});
    dialog->setTableInfo(int(targets.size()), compact ? 4 : 3, compact);
    for (int row = 0; row < targets.size(); ++row) {
        const StreamTargetInfo& target = targets[row];
        QStringList cells{cdnName(target.nType), target.strChannel};
        cells += compact ? QStringList{QString::number(int(qualityOf(target))), rateText(target)}
                         : QStringList{statusText(target)};
        dialog->setTableRowInfo(row, cells, compact);
    }
    return dialog;
}
