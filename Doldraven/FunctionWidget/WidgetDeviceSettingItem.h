// One device in the list of WidgetDeviceSettingPage: its names, the version of its firmware, and a button for
// the update if the software catalogue has a newer one.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include "web/Records.h"
#include <QWidget>
#include <optional>

class ElidedLabel;
class QLabel;
class QPushButton;

class WidgetDeviceSettingItem : public QWidget {
    Q_OBJECT
public:
    explicit WidgetDeviceSettingItem(const VideoDeviceInfo& device, QWidget* parent = nullptr);

    const QString& deviceId() const { return m_device.strId; }
    bool needsUpdate() const { return m_needsUpdate; }

    // Asks the catalogue for the newest firmware. It must know the product, see
    // QorvServerController::initFinished().
    void refreshUpdateInfo();

signals:
    // The offer and the height may have changed.
    void updateCheckState();

protected:
    void showEvent(QShowEvent* event) override;

private:
    void readVersion();
    void onReleases(const QList<ReturnDetialInfo>& releases);
    void updateFwState();
    void startUpdate();

    const VideoDeviceInfo m_device;
    const QString m_productName;
    QString m_version; // of the device's firmware; empty while unknown
    std::optional<ReturnDetialInfo> m_newest;
    bool m_isChecking = false;
    bool m_needsUpdate = false;

    ElidedLabel* m_firmware;
    QLabel* m_upToDate;
    QPushButton* m_update;
};
