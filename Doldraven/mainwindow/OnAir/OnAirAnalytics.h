// The usage events of recording and streaming.
#pragma once
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include <QElapsedTimer>
#include <QList>

class OnAirAnalytics {
public:
    void recordStarted(bool withCard);
    void recordStopped();
    void streamStarted(const QList<StreamTargetInfo>& targets);
    void streamStopped();

private:
    void reportUse(const char* alone) const;

    // Valid while the output runs.
    QElapsedTimer m_recordTime;
    QElapsedTimer m_streamTime;
};
