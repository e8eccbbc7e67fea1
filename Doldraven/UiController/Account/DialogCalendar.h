// A pop-up calendar for birthdays: today and the hundred years before it. It closes when a day is chosen.
#pragma once
#include <QDate>
#include <QDialog>

class QCalendarWidget;

class DialogCalendar : public QDialog {
    Q_OBJECT
public:
    explicit DialogCalendar(QWidget* parent);

    QDate getSelectedDate() const; // the day that was chosen last
    void resetSelectedDate();      // to today

signals:
    void selectDateChanged(QDate date);

private:
    QCalendarWidget* m_calendar;
    QDate m_chosen;
};
