// Completes the recordings that a crash, a power cut or a full disk has cut off, so that every player shows
// them whole. It works in the background. At the program's end it stops after the write that has begun.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include <stop_token>

class CutOffRecordings : public QObject {
    Q_OBJECT

public:
    ~CutOffRecordings() override;

    // Does nothing while it is at work.
    void complete();

signals:
    void completed(int count);

private:
    std::stop_source m_stop;
    SerialWorker m_worker;
};
