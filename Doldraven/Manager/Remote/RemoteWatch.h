// Finds out which sources came and went, and whose volume or mute state changed, by comparing what the scenes
// hold with what clients know. So a change is reported once, whatever caused it, and a camera that is handed
// over or opened again is not reported at all.
#pragma once
#include "Doldraven/Manager/Remote/RemoteInputs.h"
#include <QObject>

class WebsocketManager;

class RemoteWatch : public QObject {
    Q_OBJECT
public:
    explicit RemoteWatch(WebsocketManager& events);

    void checkLater();
    // The scenes were loaded. What they show is not reported, because clients ask for it after the event that
    // announces them.
    void checkLoaded();

private:
    using Source = std::pair<QString, QString>; // graph id and device id
    struct Item {
        QString name;
        int sourceId;
    };
    struct Volume {
        int level = 0;
        bool mute = false;
    };
    struct Known {
        QMap<Source, Item> items;
        QMap<QString, RemoteInput> inputs; // by device id
        QMap<QString, Volume> volumes;     // by device id

        static Known now();
    };

    void check();

    WebsocketManager& m_events;
    Known m_known;
    bool m_pending = false;
};
