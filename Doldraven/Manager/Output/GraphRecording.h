// The recording of one SDK graph, with its encoder. The operations block and belong on one thread at a
// time; the two queries may be called from any thread.
#pragma once
#include "Doldraven/Manager/Output/GraphEncoder.h"
#include <atomic>
#include <functional>
#include <memory>

class GraphRecording {
public:
    // Called on an SDK thread when the SDK ends the file by itself.
    using Aborted = std::function<void(bool diskFull)>;

    explicit GraphRecording(Aborted aborted) : m_aborted(std::move(aborted)) {}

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

    const Aborted m_aborted;
    QVXSDK::Graph::QvxGraph* m_graph = nullptr;
    std::unique_ptr<GraphEncoder> m_encoder;
    std::atomic<int> m_recordId = -1;
    std::atomic<bool> m_paused = false;
    std::atomic<bool> m_failed = false;
};
