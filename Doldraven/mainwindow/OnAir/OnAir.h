// Recording, streaming and snapshots of the main window: the controllers behind an OnAirBar.
//
//     m_onAir = new OnAir(ui->onAirBar, this);
//     m_onAir->setReady(true);                    // when the scenes are loaded
//     m_onAir->finishAll([] { … });               // before the graphs are deleted
//
// There is one, on the GUI thread. It starts the output graphs when something needs them and deletes
// them when nothing does. No call waits for the SDK.
#pragma once
#include "Doldraven/mainwindow/OnAir/OutputState.h"
#include <QObject>
#include <functional>
#include <memory>

class OnAirBar;
class RecordControl;
class SnapshotControl;
class StreamControl;

class OnAir : public QObject {
    Q_OBJECT

public:
    // Dialogs are centred on `window`, which also owns this object.
    OnAir(OnAirBar* bar, QWidget* window);
    ~OnAir() override;

    // Enables the snapshot, record and stream buttons. What runs can always be stopped.
    void setReady(bool ready);
    bool isReady() const;
    // The "saved to" notice appears at the bottom of this widget; by default of the window.
    void setNoticeAnchor(QWidget* previewArea);

    bool canStream() const;   // voice mode has no stream, and no button for one
    bool isRecording() const; // also while paused
    bool isStreaming() const;
    // Something records or streams, or is being started or finished.
    bool isActive() const;

    // Ends every recording and stream without a question or message. Calls `done` from the event loop
    // when all files are complete, also when nothing ran.
    void finishAll(std::function<void()> done);

    // For hotkeys, buttons on devices and remote control. Their user may not see the window, so the first two
    // start without a question.
    void toggleRecording();
    void toggleStream();
    RecordControl& record();
    StreamControl& stream();
    SnapshotControl& snapshot();

signals:
    // While active, the output mode, the profile and the output settings must stay as they are.
    void activeChanged(bool active);
    void recordStateChanged(bool recording, bool paused);
    void streamStateChanged(bool streaming);
    // Requests for the settings dialog: its streaming, first and record tabs.
    void openMultiCdnPage();
    void openSettingPage();
    void openRecordPage();

private:
    void onRecordStateChanged(OutputState state);
    void onStreamStateChanged(OutputState state);
    void updateDeviceDisplays(); // the lights, and the SD card on the record button
    void updateActive();
    void armOverloadWarning();
    void showEncoderFpsTooLow();

    struct Parts;
    std::unique_ptr<Parts> m_parts;
};
