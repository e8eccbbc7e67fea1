// The fields of one kind of video source. The add dialog and the edit dialog show the same form.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include <QWidget>

class QVBoxLayout;

class SourceForm : public QWidget {
    Q_OBJECT
public:
    // Whether the fields describe a source, so that OK may be pressed.
    virtual bool isComplete() const = 0;

    // Adds the described source and returns its device id, or an empty one on failure.
    virtual QString addTo(const SceneEditor& scene) = 0;

    // Fills the fields from an existing source, which stays as it is until applyEdit().
    void beginEdit(const SceneEditor& scene, const QString& deviceId);
    virtual bool applyEdit() = 0;

signals:
    void completeChanged();
    // The user confirmed the form itself, for example by a double click in a list.
    void confirmed();

protected:
    SourceForm();
    virtual void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) = 0;

    QVBoxLayout* fields() const { return m_fields; }
    // The source being edited; the id is empty while one is being added.
    const SceneEditor& editedScene() const { return m_scene; }
    const QString& editedId() const { return m_deviceId; }

private:
    QVBoxLayout* m_fields;
    SceneEditor m_scene;
    QString m_deviceId;
};
