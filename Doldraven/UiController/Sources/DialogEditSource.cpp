#include "Doldraven/UiController/Sources/DialogEditSource.h"
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include "Doldraven/UiController/Sources/SourceKinds.h"
#include "ui/Build.h"
#include "ui/MessageDialog.h"

DialogEditSource::DialogEditSource(const SceneEditor& scene, const OrderedSourceInfo& source, QWidget* parent)
    : FramelessDialog(parent), m_form(sourceKind(source.type).createForm())
{
    setObjectName("DialogEditSource");
    setTitleId("LAB_EDIT_SOURCE");
    setFixedSize(560, 560);

    Build::column(body())->addWidget(m_form);

    QPushButton* ok = addButton("btnOk", "LAB_OK", Primary);
    connect(ok, &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
    connect(m_form, &SourceForm::confirmed, this, &QDialog::accept);
    connect(m_form, &SourceForm::completeChanged, ok, [this, ok] { ok->setEnabled(m_form->isComplete()); });

    m_form->beginEdit(scene, source.strDeviceId);
    m_form->setFocus();
}

void DialogEditSource::accept()
{
    if (!m_form->isComplete()) return;
    if (!m_form->applyEdit())
        return MessageDialog::inform(this, uiText("LAB_EDIT_SOURCE"), uiText("LAB_SOURCE_NOT_CHANGED"));
    FramelessDialog::accept();
}
