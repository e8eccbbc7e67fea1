// One device in the list of WidgetDeviceSettingPage: its names and the version of its firmware.
#pragma once
#include <QWidget>

class ElidedLabel;
struct VideoDeviceInfo;

class WidgetDeviceSettingItem : public QWidget {
    Q_OBJECT
public:
    explicit WidgetDeviceSettingItem(const VideoDeviceInfo& device, QWidget* parent = nullptr);

    const QString& deviceId() const { return m_deviceId; }

protected:
    void showEvent(QShowEvent* event) override;

private:
    const QString m_deviceId;
    ElidedLabel* m_firmware;
};
