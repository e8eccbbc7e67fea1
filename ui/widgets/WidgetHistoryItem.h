// One row of the download history, with buttons to download the file again and to open its folder.
#pragma once
#include "platform/api.h"
#include <QFileInfo>
#include <QWidget>

class QLabel;
class QPushButton;

struct HistoryObject {
    qint64 date = 0; // Milliseconds since the epoch.
    QString name;
    QString productName;
    QString type; // "WebCam", "CaptureCard" or a device name.
    QString url;
    QFileInfo fileInfo;
};

class VC_API WidgetHistoryItem : public QWidget {
    Q_OBJECT
public:
    explicit WidgetHistoryItem(QWidget* parent = nullptr);
    void setHistoryInfo(const HistoryObject& info);
    QSize sizeHint() const override { return {546, 63}; }

private:
    QLabel* m_icon;
    QLabel* m_name;
    QLabel* m_productName;
    QLabel* m_time;
    QPushButton* m_openFolder;
    QFileInfo m_fileInfo;
    QString m_url;
};
