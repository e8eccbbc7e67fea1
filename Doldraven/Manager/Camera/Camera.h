// One video capture device and the sources that show it. The device is opened once, in the graph of its main
// source; the other sources are copies. When the main source goes, a copy takes over and opens it again.
//
// It lives on the GUI thread. Opening and closing run on the graph's worker, and the device is never opened
// before the previous capture is closed, whichever graph held it.
#pragma once
#include "Doldraven/Manager/Camera/CameraOpening.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QElapsedTimer>
#include <QTimer>

class CameraHub;
class CameraSource;
namespace QVXSDK::Graph {
class QvxGraph;
}
namespace QVXSDK::Source::Controller {
class QvxVideoSourceController;
}

class Camera : public QObject {
public:
    enum State { Waiting, Opening, Open, Failed };

    Camera(CameraHub& hub, const QString& deviceId);

    // The source must call leave() before it is destroyed. With `bequeath`, a main source passes its
    // effects on to the copy that takes over.
    void join(CameraSource& source, bool wasCopy);
    void leave(CameraSource& source, bool bequeath);

    void reopen(bool yieldToPartner = false);
    // Opens the device in this mode. A format of -1 keeps the stored one. Returns false without a source.
    bool setMode(const CaptureMode& mode);
    void scheduleOpening();
    void onArrived();
    void onRemoved();
    void onSignalChanged();
    // Calls `yes` if the device itself frames the picture at the moment. Asking it can take a second.
    void askAutoFraming(std::function<void()> yes);

    const QString& deviceId() const { return m_deviceId; }
    State state() const { return m_state; }
    bool hasYielded() const { return m_yieldToPartner; }
    const CameraSource* mainSource() const { return m_main; }
    // The mode of the open device, else the one that it will probably get.
    CaptureMode mode() const;
    // See CSceneManager::captureOffer().
    CaptureRules::Offer offer(const CaptureMode* wanted) const;

    // These are valid while the device is open.
    const DeviceInfoController& info() const { return *m_info; }
    const OpenedCamera& opened() const { return m_opened; }
    const std::shared_ptr<SdkGraph>& graph() const { return m_graph; }
    const SourceFpsInfo& fpsInfo() const { return m_fpsInfo; }

    // Null when the graph has no such camera. Use it only where the camera cannot be closed meanwhile.
    static const QVXSDK::Source::Controller::QvxVideoSourceController*
    controller(QVXSDK::Graph::QvxGraph& graph, int sourceId);

private:
    void chooseMainSource();
    void openIfReady();
    void prepare(const OpenedCamera& opened);
    void onOpened(const OpenedCamera& opened);
    void onSourceLost(int sourceId);
    void onFpsMeasured(int sourceId, double fps);
    void close(State next);
    void setState(State state);
    void followHdr(bool hdr);
    void ask(DeviceController& controller);
    CaptureRules::Request request(const DeviceInfoController& info) const;
    std::optional<CaptureMode> chooseMode() const;
    InputSignal signal() const;
    bool isSuperSpeed() const;

    CameraHub& m_hub;
    const QString m_deviceId;
    QList<CameraSource*> m_sources; // in order of joining
    CameraSource* m_main = nullptr;
    State m_state = Waiting;

    // The current capture, from the start of its opening until it is closed.
    std::shared_ptr<SdkGraph> m_graph;
    std::shared_ptr<int> m_workerSourceId; // for the graph's worker only
    std::unique_ptr<QObject> m_receiver;   // of its result and events
    QList<int> m_lostWhileOpening;
    DeviceInfoPtr m_info;
    OpenedCamera m_opened;
    InputSignal m_signal;
    SourceFpsInfo m_fpsInfo;
    QElapsedTimer m_sinceOpened;

    int m_closing = 0;
    bool m_yieldToPartner = false;
    int m_refusals = 0; // in a row
    bool m_askingAutoFraming = false;
    QList<std::function<void()>> m_ifAutoFraming;
    QTimer m_retry;
};
