#include "Doldraven/mainwindow/OnAir/TimeDisplay.h"
#include <QHBoxLayout>

TimeDisplay::TimeDisplay(const QString& prefix, QWidget* parent) : QWidget(parent)
{
    setAttribute(Qt::WA_StyledBackground);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    const auto addLabel = [&](const QString& text) {
        auto* label = new QLabel(text, this);
        label->setAlignment(Qt::AlignCenter);
        label->setIndent(0);
        layout->addWidget(label);
        return label;
    };

    const char* const names[] = {"HourTen", "Hour", "MinuteTen", "Minute", "SecondTen", "Second"};
    for (std::size_t i = 0; i < m_digits.size(); ++i) {
        if (i == 2 || i == 4) addLabel(QStringLiteral(":"));
        m_digits[i] = addLabel(QStringLiteral("0"));
        m_digits[i]->setObjectName(prefix + QLatin1String(names[i]));
    }
}

void TimeDisplay::setTime(qint64 milliseconds)
{
    const int seconds = int(qBound(qint64(0), milliseconds, limitMs) / 1000);
    const int fields[] = {seconds / 3600, seconds / 60 % 60, seconds % 60};
    for (std::size_t i = 0; i < m_digits.size(); ++i)
        m_digits[i]->setNum(i % 2 == 0 ? fields[i / 2] / 10 : fields[i / 2] % 10);
}
