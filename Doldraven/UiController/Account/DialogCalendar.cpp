#include "Doldraven/UiController/Account/DialogCalendar.h"

#include "ui/Build.h"
#include "ui/Look.h"
#include <QCalendarWidget>
#include <QTextCharFormat>
#include <QToolButton>

DialogCalendar::DialogCalendar(QWidget* parent)
    : QDialog(parent, Qt::Popup | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint),
      m_calendar(Build::add<QCalendarWidget>(Build::column(this, {1, 1, 1, 1}), "calendarWidget"))
{
    setObjectName("DialogCalendar");
    const QDate today = QDate::currentDate();
    m_calendar->setDateRange(today.addYears(-100), today);
    m_calendar->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
    m_calendar->setHorizontalHeaderFormat(QCalendarWidget::ShortDayNames);
    // Qt would draw these in red and with icons of its own.
    QTextCharFormat weekend;
    weekend.setForeground(Look::color("text"));
    for (const Qt::DayOfWeek day : {Qt::Saturday, Qt::Sunday}) m_calendar->setWeekdayTextFormat(day, weekend);
    QTextCharFormat future;
    future.setForeground(Look::color("text-off"));
    for (int days = 1; days <= 42; ++days) m_calendar->setDateTextFormat(today.addDays(days), future);
    for (const auto& [button, icon] :
         {std::pair("qt_calendar_prevmonth", "ic_back"), {"qt_calendar_nextmonth", "ic_next"}})
        m_calendar->findChild<QToolButton*>(button)->setIcon(Look::icon(icon));
    // Not selectionChanged(), which would close the calendar at the first press of an arrow key.
    const auto choose = [this](QDate date) {
        m_chosen = date;
        accept();
        emit selectDateChanged(date);
    };
    connect(m_calendar, &QCalendarWidget::clicked, this, choose);
    connect(m_calendar, &QCalendarWidget::activated, this, [this, choose](QDate date) {
        if (isVisible()) choose(date); // a click may count as both
    });
    connect(this, &QDialog::rejected, this, [this] { m_calendar->setSelectedDate(m_chosen); });
    resetSelectedDate();
}

QDate DialogCalendar::getSelectedDate() const
{
    return m_chosen;
}

void DialogCalendar::resetSelectedDate()
{
    m_chosen = QDate::currentDate();
    m_calendar->setSelectedDate(m_chosen);
}
