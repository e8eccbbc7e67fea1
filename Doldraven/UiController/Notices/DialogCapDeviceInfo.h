// The "Performance" popup: for each capture card of the edited scene, what arrives at its input and what it
// delivers. It keeps itself up to date while it is visible.
#pragma once
#include "ui/FramelessDialog.h"
#include <QMap>

class QBoxLayout;
class QScrollArea;
class WidgetCapDeviceInfo;

class DialogCapDeviceInfo : public FramelessDialog {
    Q_OBJECT

public:
    explicit DialogCapDeviceInfo(QWidget* parent = nullptr);

    // Lets the button open the popup, and enables it only while the edited scene has a capture card.
    static void attachTo(QPushButton* button);

protected:
    void showEvent(QShowEvent* event) override;
    void retranslate() override { refresh(); }

private:
    void refresh();
    void requestAudio(const QString& deviceId);
    void showAudio(const QString& containerId, const QString& audioId, bool insert, int channels,
                   int sampleRate);

    QScrollArea* m_scrollArea;
    QBoxLayout* m_rowLayout;
    QMap<QString, WidgetCapDeviceInfo*> m_rows; // by device id
};
