#include "Doldraven/mainwindow/Startup/CutOffRecordings.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Sink/QvxUnfinishedRecords.h>

CutOffRecordings::~CutOffRecordings()
{
    m_stop.request_stop();
}

void CutOffRecordings::complete()
{
    if (!m_worker.isIdle()) return;
    m_worker.post(
        [stop = m_stop.get_token()] {
            QVXSDK::QvxList<QVXSDK::QvxString> files;
            QVXSDK::Sink::QvxUnfinishedRecords::complete(files, stop);
            for (const QVXSDK::QvxString& file : files)
                UI_LOG(Info) << "Completed the recording" << file.getString();
            return int(files.size());
        },
        [this](int count) {
            if (count) emit completed(count);
        });
}
