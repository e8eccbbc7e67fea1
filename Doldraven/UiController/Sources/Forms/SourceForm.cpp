#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include <QVBoxLayout>

SourceForm::SourceForm() : m_fields(new QVBoxLayout(this))
{
    m_fields->setContentsMargins(16, 16, 16, 16);
    m_fields->setSpacing(16);
}

void SourceForm::beginEdit(const SceneEditor& scene, const QString& deviceId)
{
    if (!scene.find(deviceId)) return;
    m_scene = scene;
    m_deviceId = deviceId;
    load(scene.settings(deviceId), scene.graph()->videoSources().value(deviceId));
    emit completeChanged();
}
