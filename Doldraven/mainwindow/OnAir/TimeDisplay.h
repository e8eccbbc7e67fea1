// A clock of the form 00:00:00 with one label per digit, so that its width never changes.
#pragma once
#include <QLabel>
#include <array>

class TimeDisplay : public QWidget {
    Q_OBJECT

public:
    // 99:59:59. Recordings and streams end when they reach it.
    static constexpr qint64 limitMs = 359'999'000;

    // The digits are named `prefix` + "HourTen", "Hour", "MinuteTen" and so on.
    TimeDisplay(const QString& prefix, QWidget* parent);

    void setTime(qint64 milliseconds);

private:
    std::array<QLabel*, 6> m_digits{};
};
