#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "ui/Build.h"

SourceForm::SourceForm() : m_fields(Build::column(this, {16, 16, 16, 16}, 16)) {}

void SourceForm::beginEdit(const SceneEditor& scene, const QString& deviceId)
{
    if (!scene.find(deviceId)) return;
    m_scene = scene;
    m_deviceId = deviceId;
    load(scene.settings(deviceId), scene.graph()->videoSources().value(deviceId));
    emit completeChanged();
}
