// One row of a profile list: the icon of the profile's kind, its name and, in the profile panel, a menu.
#pragma once
#include "Doldraven/Util/Settings/Profiles.h"
#include <QWidget>

class QMenu;

class WidgetProfileItem : public QWidget {
    Q_OBJECT
public:
    static constexpr int Height = 38;

    // A built-in profile shows its translated name.
    WidgetProfileItem(const QString& profile, ProfileUiMode mode, QWidget* parent = nullptr);

    // Adds the button that opens the row's menu and returns that menu, still empty.
    QMenu* addMenu();
};
