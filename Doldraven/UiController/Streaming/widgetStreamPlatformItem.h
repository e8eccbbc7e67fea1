// One row of the streaming page: a target's name and video mode, its switch and its menu. The row only
// reports what the user asks for; the page does it.
#pragma once
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include <QWidget>

class widgetStreamPlatformItem : public QWidget {
    Q_OBJECT
public:
    explicit widgetStreamPlatformItem(const StreamProfileInfo2& target, QWidget* parent = nullptr);

signals:
    void enableToggled(const QString& id, bool enable);
    void editPlatform(const QString& id);
    void removePlatform(const QString& id);

private:
    QWidget* createMenuButton();

    const QString m_strId;
};
