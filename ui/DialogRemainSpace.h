// The popup that shows how much recording time is left on the computer and on the devices' SD cards.
// Its owner places, shows and hides it. A line is hidden while its time is not positive.
#pragma once
#include "platform/api.h"
#include <QDialog>
#include <QMap>

class QLabel;

class VC_API DialogRemainSpace : public QDialog {
    Q_OBJECT
public:
    explicit DialogRemainSpace(QWidget* parent = nullptr);

    void setRemainPcTime(qint64 secs);
    // Seconds by device; the smallest value is shown.
    void setRemainSdTime(const QMap<QString, int>& secsByDevice);

protected:
    void changeEvent(QEvent* event) override;

private:
    void showTime(QLabel* line, const char* textId, qint64 secs);

    QLabel* m_pcTime;
    QLabel* m_sdTime;
};
