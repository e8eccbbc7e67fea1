// The recording of one SDK graph, with its encoder. The operations block and belong on one thread at a
// time; the two queries may be called from any thread.
#pragma once
#include "Doldraven/Manager/Output/GraphEncoder.h"
#include <atomic>
#include <functional>
#include <memory>

class GraphRecording {
public:
    // Called on an SDK thread.
    struct Callbacks {
        std::function<void(bool diskFull)> aborted;      // the SDK has ended the file by itself
        std::function<void()> lostData;                  // the recording goes on after a gap
        std::function<void(const QString&)> continuesIn; // another file
    };

    explicit GraphRecording(Callbacks callbacks) : m_callbacks(std::move(callbacks)) {}

    [[nodiscard]] OutputResult start(QVXSDK::Graph::QvxGraph* graph, const QString& path,
                                     const RecordSettings& settings);
    [[nodiscard]] bool setPaused(bool paused);
    // Completes the file. Returns false if any write has failed. Nothing is left running either way.
    bool stop();
    bool checkLag();

    bool isRecording() const { return m_recordId >= 0; }
    bool isPaused() const { return m_paused; }

private:
    static void onRecordEvent(int recordId, QVXSDK::Graph::QvxRecordEvent event, void* self);

    const Callbacks m_callbacks;
    QVXSDK::Graph::QvxGraph* m_graph = nullptr;
    std::unique_ptr<GraphEncoder> m_encoder;
    std::atomic<int> m_recordId = -1;
    std::atomic<bool> m_paused = false;
    std::atomic<bool> m_failed = false;
};
