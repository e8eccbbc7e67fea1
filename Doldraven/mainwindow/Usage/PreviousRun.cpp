#include "Doldraven/mainwindow/Usage/PreviousRun.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include <QDateTime>

PreviousRun PreviousRun::take()
{
    auto* settings = GlobalSettingController::getInstance();
    const PreviousRun previous{
        .start = settings->getOpenApStartTime(),
        .end = settings->getOpenApEndTime(),
        .version = settings->getPreApVer(),
        .update = {settings->getHasNewApVersion(), settings->getClickSettingWhenNewAp()},
        .tessly = {settings->getHasNewTesslyVersion(), settings->getClickTesslyWhenNewVer()}};

    settings->removeOpenApTime();
    settings->setOpenApStartTime(QDateTime::currentSecsSinceEpoch());
    settings->setPreApVer(Tool::programVersion());
    settings->setHasNewApVersion(false);
    settings->setClickSettingWhenNewAp(false);
    settings->setHasNewTesslyVersion(false);
    settings->setClickTesslyWhenNewVer(false);
    return previous;
}
