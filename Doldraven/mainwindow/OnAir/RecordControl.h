// Records the program output: one file for each output graph, started, paused and finished together.
// It watches the save folder, and ends the files in good order before the disk is full.
#pragma once
#include "Doldraven/mainwindow/OnAir/CardSync.h"
#include "Doldraven/mainwindow/OnAir/OutputControl.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/mainwindow/OnAir/SaveFolder.h"
#include <QElapsedTimer>
#include <QTimer>

class CGraphManager;
class OnAirMessages;

class RecordControl : public OutputControl {
    Q_OBJECT

public:
    explicit RecordControl(OnAirMessages& messages);

    // These do nothing unless idle. Failures are shown to the user.

    void start();
    // For a button on a device: its user may not see the window, so no question delays the recording.
    void startWithoutQuestion();
    // For remote control; see setUnattended(). The cards of devices take no part.
    void startUnattended();

    void setPaused(bool paused);
    // Stops a running recording and then shows its outcome.
    void finish();
    // Tells the user where the last recording was saved, or that it is incomplete.
    void showOutcome();

    // Without the pauses.
    qint64 elapsedMs() const;
    // Looks for the file of the last recording, and calls back later: a network drive can take seconds.
    void findFile(std::function<void(bool found)> reported);

    // The landscape file of the current or last recording; the newest one if it has continued in another.
    const QString& path() const { return m_path; }

    const CardSync& cards() const { return m_cards; }
    // The space in the save folder, as the current or last recording saw it.
    StorageState::Level storageLevel() const { return m_storage; }

signals:
    void pauseApplied(bool success); // also after a resume
    void storageLevelChanged();
    void timeChanged(qint64 milliseconds);
    void remainingTimeChanged(int seconds);

private:
    void stopOn(GraphOutputs& outputs, const JoinedCallback& stopped) override;

    void begin(bool paused);
    void onCardFull();
    void startFiles(const QString& folder, bool paused);
    void onStarted(bool paused);
    void onAborted(bool diskFull);
    void onDataLost();
    void onContinuesIn(const QString& path);
    void explainAbort(bool paused);
    void onStateChanged(OutputState state);
    void onTimeToCheckRecordTime();
    void onFolderMeasured(const SaveFolder::Report& report);
    void continueInAnotherFolder(StorageState::Level problem, bool paused);
    void setStorageLevel(StorageState::Level level);
    StorageState judge(const SaveFolder::Report& report); // also for storageLevel()
    QList<CGraphManager*> recordingGraphs() const;

    OnAirMessages& m_messages;
    CardSync m_cards{m_messages};
    SaveFolder m_saveFolder;
    StorageState::Level m_storage = StorageState::Enough;
    QString m_folder;
    QString m_path;
    qsizetype m_fileCount = 1;
    bool m_isMeasuring = false;
    bool m_hasFile = false;
    bool m_hasGap = false;
    bool m_warnedOfLowSpace = false;

    QTimer m_tick;
    QTimer m_savingTick;         // while the file is being completed
    QElapsedTimer m_sinceResume; // invalid unless running
    qint64 m_elapsedBeforeResume = 0;
};
