// What is known about devices that leave the bus and return because their 4K144 mode was switched. The GUI
// thread owns it.
#pragma once
#include <QMap>
#include <QSet>

class RelinkState {
public:
    QMap<QString, QString> expected;        // video device id to name: it should be back soon
    QMap<QString, QString> videoAfterAudio; // video device id to container: announce it after its audio
    QMap<QString, QString> audioInUse;      // audio device id to container
    QSet<QString> leavingContainers;        // their audio must not be opened
    QSet<QString> switched;                 // video device ids that return from the application's switch
    // Video device id to container: in the wrong mode, which is switched when the scenes are loaded.
    QMap<QString, QString> postponed;
    bool scenesLoaded = false;
};
