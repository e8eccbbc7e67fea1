// The device capability table (deviceInfo.ini), parsed once. It never changes, so any thread may read it.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"

struct DeviceSupportInfo {
    QString strProductKey;
    QString strProductType;
    QString strIconType; // "WebCam", "CaptureCard", "Mic" or empty
};

class CapabilityTable {
public:
    explicit CapabilityTable(const QString& ini);
    // Decrypts the table in `folder` in memory. If that fails it logs why, and the table is empty.
    static CapabilityTable load(const QString& folder);

    // The text that group names are matched against.
    static QString productKey(const DeviceRecord& device);

    // Never null: a product without a group reads the group "Unknown".
    DeviceInfoPtr record(const QString& productKey, const QString& deviceName,
                         const QString& devicePath = {}) const;
    // One record for each product whose `key` has this value.
    QList<DeviceInfoPtr> recordsWith(const QString& key, const QVariant& value) const;
    QList<DeviceSupportInfo> getDeviceSupportList() const;
    // Whether the display name of an audio input is that of a capture card, and of one that leaves the bus
    // when its 4K144 mode is switched.
    bool namesCaptureCard(const QString& displayName) const;
    bool namesSwitchedCard(const QString& displayName) const;
    // Parts of the display names of the maker's microphones.
    QMap<QString, QString> getSupportMicNameList() const;

private:
    QString bestGroup(const QString& text) const;

    QMap<QString, QVariantMap> m_groups;
    QVariantMap m_captureCardNames;
    QStringList m_products; // the first name of each group header
};
