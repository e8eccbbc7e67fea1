// Lists the inputs, as remote clients call them: the video and audio sources of all scenes, each device once.
#pragma once
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include <QJsonObject>

struct RemoteInput {
    QString name;
    QString deviceId;
    QString kind;

    static QString kindOf(GRAPH_SOURCE_TYPE type);
    static QList<RemoteInput> all();
    // The audio sources that capture a device. Each scene has its own volume for it; clients know only one,
    // that of the first source. It belongs to the scene on air, if that has the device.
    static QList<AudioEditor> audioOf(const QString& deviceId);

    // With the fields of standard clients and those of the maker's own.
    static QJsonObject identify(const QString& name, const QString& deviceId);
    QJsonObject toJson() const;
};
