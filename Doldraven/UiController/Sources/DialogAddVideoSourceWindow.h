// Adds a video source to a scene: the kinds at the left, the chosen kind's form at the right.
// OK adds the source and selects it.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "ui/FramelessDialog.h"
#include <QMap>

class QStackedLayout;
class SourceForm;
struct SourceKind;

class DialogAddVideoSourceWindow : public FramelessDialog {
    Q_OBJECT
public:
    DialogAddVideoSourceWindow(const SceneEditor& scene, QWidget* parent);

    void accept() override;

private:
    QWidget* createKindList();
    void showForm(const SourceKind& kind);
    SourceForm* currentForm() const;
    void updateOkButton();

    const SceneEditor m_scene;
    QStackedLayout* m_pages;
    QPushButton* m_okButton;
    QMap<GRAPH_SOURCE_TYPE, SourceForm*> m_forms; // created when first shown
};
