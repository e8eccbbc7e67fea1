// Records and streams for remote control, in the same way as the window's buttons but without their questions
// and messages.
#pragma once
#include "Doldraven/Manager/Remote/IRemoteStudio.h"
#include <QElapsedTimer>
#include <QObject>

class OnAir;

class RemoteOutputs : public QObject {
    Q_OBJECT
public:
    using Done = IRemoteStudio::Done;

    explicit RemoteOutputs(OnAir& onAir);

    // The enabled targets or, when there is none, the one that was last started on its own.
    void startStream(const Done& done);
    void stopStream(const Done& done);
    void startRecord(const Done& done);
    void stopRecord(const Done& done);
    void setRecordPaused(bool paused, const Done& done);

    RemoteOutputStatus streamStatus() const;
    RemoteOutputStatus recordStatus() const;

private:
    bool startLastTarget();

    OnAir& m_onAir;
    QElapsedTimer m_streamClock; // invalid unless streaming
};
