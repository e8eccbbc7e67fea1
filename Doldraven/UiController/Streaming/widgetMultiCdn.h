// The streaming page of the settings dialog: lists the stream targets, and adds, edits, switches and deletes
// them. A dual-stream profile has a second tab for the targets of its portrait output. The page starts no
// stream; changes apply to the next one.
#pragma once
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include <QWidget>

class QLabel;
class QPushButton;
class QVBoxLayout;

class widgetMultiCdn : public QWidget {
    Q_OBJECT
public:
    explicit widgetMultiCdn(QWidget* parent = nullptr);

    void refreshPlatformList();

protected:
    void showEvent(QShowEvent* event) override;

private:
    QLayout* createToolRow();
    bool showsVerticalTargets() const;
    void addTarget();
    void editTarget(const QString& id);
    void removeTarget(const QString& id);
    void runEditor(const StreamProfileInfo2& target, bool editMode);

    QWidget* m_tabs;
    QPushButton* m_horizontalTab;
    QPushButton* m_verticalTab;
    QVBoxLayout* m_rows;
    QLabel* m_emptyHint;
};
