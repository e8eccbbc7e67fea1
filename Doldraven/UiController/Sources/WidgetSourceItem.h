// One video source in the source list: icon, name over details, the eye that hides it and the menu button.
// The name can be edited in place. The list handles selection, dragging and the menu.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include <QWidget>

class ElidedLabel;
class QCheckBox;
class QLabel;
class QLineEdit;

class WidgetSourceItem : public QWidget {
    Q_OBJECT
public:
    static constexpr int rowHeight = 48;

    WidgetSourceItem(const SceneEditor& scene, const QString& deviceId, QWidget* parent = nullptr);

    const QString& deviceId() const { return m_deviceId; }
    void showSource(const OrderedSourceInfo& source);
    void setChosen(bool chosen);
    // Enter or a click elsewhere stores the name; Escape discards it.
    void startRename();

signals:
    void menuRequested(const QPoint& globalPos);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QString detailsOf(const GraphVideoSourceInfo& source) const;
    QString cameraDetails(const GraphVideoSourceInfo& source) const;
    void finishRename(bool store);

    const SceneEditor m_scene;
    const QString m_deviceId;
    QLabel* m_icon;
    ElidedLabel* m_name;
    ElidedLabel* m_details;
    QCheckBox* m_hide;
    QLineEdit* m_nameEditor = nullptr;
};
