#include "Doldraven/UiController/Account/DialogCalendar.h"

#include "ui/Build.h"
#include <QCalendarWidget>

DialogCalendar::DialogCalendar(QWidget* parent)
    : QDialog(parent, Qt::Popup | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint),
      m_calendar(Build::add<QCalendarWidget>(Build::column(this, {1, 1, 1, 1}), "calendarWidget"))
{
    setObjectName("DialogCalendar");
    const QDate today = QDate::currentDate();
    m_calendar->setDateRange(today.addYears(-100), today);
    m_calendar->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
    m_calendar->setHorizontalHeaderFormat(QCalendarWidget::ShortDayNames);
    // Not selectionChanged(), which would close the calendar at the first press of an arrow key.
    const auto choose = [this](QDate date) {
        accept();
        emit selectDateChanged(date);
    };
    connect(m_calendar, &QCalendarWidget::clicked, this, choose);
    connect(m_calendar, &QCalendarWidget::activated, this, [this, choose](QDate date) {
        if (isVisible()) choose(date); // a click may count as both
    });
}

QDate DialogCalendar::getSelectedDate() const
{
    return m_calendar->selectedDate();
}

void DialogCalendar::resetSelectedDate()
{
    m_calendar->setSelectedDate(QDate::currentDate());
}
