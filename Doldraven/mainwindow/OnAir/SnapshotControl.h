// Saves the scene on air as a PNG file in the save folder; in dual-stream mode its portrait twin as well.
#pragma once
#include "Doldraven/mainwindow/OnAir/SaveFolder.h"
#include <QObject>
#include <QStringList>

class OnAirMessages;

class SnapshotControl : public QObject {
    Q_OBJECT

public:
    explicit SnapshotControl(OnAirMessages& messages);

    void take();

private:
    // The files of one click: all are kept, or none.
    struct Request {
        QString folder;
        QStringList paths;
        qsizetype pending = 0;
        bool failed = false;
    };

    void takeInto(const QString& folder);
    void onSnapshotFinished(const QString& path, bool success);

    OnAirMessages& m_messages;
    SaveFolder m_saveFolder;
    QList<Request> m_requests;
};
