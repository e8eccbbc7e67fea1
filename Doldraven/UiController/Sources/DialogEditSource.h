// Edits a screen, window, picture or text source in the form of its kind.
// The source keeps its place, order, name and visibility, and is left alone when nothing was changed.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "ui/FramelessDialog.h"

class SourceForm;

class DialogEditSource : public FramelessDialog {
    Q_OBJECT
public:
    // Cameras have a dialog of their own.
    DialogEditSource(const SceneEditor& scene, const OrderedSourceInfo& source, QWidget* parent);

    void accept() override;

private:
    SourceForm* m_form;
};
