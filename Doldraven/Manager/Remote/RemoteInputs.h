// Lists the inputs, as remote clients call them: the video and audio sources of all scenes, each device once.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QJsonObject>

struct RemoteInput {
    QString name;
    QString deviceId;
    QString kind;

    static QString kindOf(GRAPH_SOURCE_TYPE type);
    static QList<RemoteInput> all();

    // With the fields of standard clients and those of the maker's own.
    static QJsonObject identify(const QString& name, const QString& deviceId);
    QJsonObject toJson() const;
};
