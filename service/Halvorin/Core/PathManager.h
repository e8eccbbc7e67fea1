// Names the folders in which the service keeps the user's files. Each is created when it is asked for.
#pragma once
#include <QString>

class IPathManager {
public:
    virtual ~IPathManager() = default;
    virtual QString getCustomAppsFilePath() const = 0;
    virtual QString getLogsDirectory() const = 0;
};

// The application list lies in $XDG_DATA_HOME/Quorvane/Halvorin, the logs in
// $XDG_STATE_HOME/Quorvane/Halvorin/logs.
class SystemPathManager : public IPathManager {
public:
    QString getCustomAppsFilePath() const override;
    QString getLogsDirectory() const override;
};
