// All cameras that the graphs use, by device id. It passes the device manager's events on to them, and its
// signals tell what happens to them. One per process, on the GUI thread.
#pragma once
#include "Doldraven/Manager/Camera/Camera.h"
#include <map>

class CameraHub : public QObject {
    Q_OBJECT

public:
    static CameraHub& instance();

    // Creates it on first use; it lives as long as the process. Accepts the id of a fill copy.
    Camera& camera(const QString& id);
    // The open cameras in order of their ids: all for an empty `deviceId`, else that one.
    QList<Camera*> openCameras(const QString& deviceId = {}) const;
    QStringList usedDevices() const; // those with a source, whether open or not
    // The open camera that is the other input of a paired device and has the larger mode, or null.
    Camera* largePartnerOf(const DeviceInfoController& info) const;

    // While scenes load, a stored copy does not take over a device.
    void setLoading(bool loading);
    bool isLoading() const { return m_loading; }

    void reportOccupied(const QString& name, const QString& deviceId);
    QMap<QString, QString> takeOccupied() { return std::exchange(m_occupied, {}); }

signals:
    // The device is open, but no scene shows it yet.
    void prepared(int sourceId, const QString& graphId, const QString& deviceId, QSize size);
    void opened(const QString& deviceId);
    void closed(const QString& deviceId);   // it may be opened again
    void released(const QString& deviceId); // its last source is gone
    void occupied();
    void fpsMeasured(const QString& deviceId);
    void hdrChanged(const QString& deviceId);
    void inputFormatChanged();

private:
    CameraHub();
    void lowerPartnerOf(const QString& deviceId);

    std::map<QString, std::unique_ptr<Camera>> m_cameras;
    QMap<QString, QString> m_occupied; // name to device id
    bool m_loading = false;
};
