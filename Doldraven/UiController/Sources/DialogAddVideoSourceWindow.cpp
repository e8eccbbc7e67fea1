#include "Doldraven/UiController/Sources/DialogAddVideoSourceWindow.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Sources/Forms/CameraForm.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/UiController/Sources/SourceKinds.h"
#include "ui/Build.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QListWidget>
#include <QPushButton>
#include <QStackedLayout>

namespace {

QWidget* createKindRow(const SourceKind& kind)
{
    auto* icon = new QLabel;
    icon->setFixedSize(PanelWidgets::iconSize);
    icon->setPixmap(Look::icon(kind.icon).pixmap(PanelWidgets::iconSize));
    auto* name = new QLabel;
    Texts::bind(name, kind.nameId);

    auto* row = new QWidget;
    row->setAttribute(Qt::WA_TransparentForMouseEvents);
    QHBoxLayout* layout = Build::row(row, {12, 0, 12, 0}, 12);
    layout->addWidget(icon);
    layout->addWidget(name, 1);
    return row;
}

} // namespace

DialogAddVideoSourceWindow::DialogAddVideoSourceWindow(const SceneEditor& scene, QWidget* parent)
    : FramelessDialog(parent), m_scene(scene), m_pages(new QStackedLayout),
      m_okButton(addButton("btnOk", "LAB_OK", Primary))
{
    setObjectName("DialogAddVideoSourceWindow");
    setTitleId("LAB_BTN_ADD_SOURCE");
    setFixedSize(760, 560);
    connect(m_okButton, &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);

    QHBoxLayout* layout = Build::row(body());
    // The buttons stand below the form only, so that the list reaches the bottom of the dialog.
    auto* right = new QVBoxLayout;
    layout->addLayout(right, 1);
    right->addLayout(m_pages, 1);
    right->addWidget(findChild<QWidget*>("buttonRow"));
    QWidget* kinds = createKindList();
    layout->insertWidget(0, kinds);
    kinds->setFocus();
}

QWidget* DialogAddVideoSourceWindow::createKindList()
{
    auto* list = new QListWidget;
    list->setObjectName("listSourceKinds");
    list->setFixedWidth(200);
    Look::setClass(list, "tovikListItem");
    PanelWidgets::keepCurrentSelected(list);
    connect(list, &QListWidget::currentRowChanged, this, [this](int row) {
        if (row >= 0) showForm(sourceKinds()[row]);
    });
    // After a click the user goes on in the form; the arrow keys stay in the list.
    connect(list, &QListWidget::itemClicked, this, [this] { currentForm()->setFocus(); });

    for (const SourceKind& kind : sourceKinds()) {
        auto* item = new QListWidgetItem(list);
        item->setSizeHint({0, 38});
        item->setData(Qt::AccessibleTextRole, uiText(kind.nameId));
        list->setItemWidget(item, createKindRow(kind));
        const bool hasChoice = kind.type != GRAPH_SOURCE_VIDEO_DEVICE || CameraForm::hasCameraToAdd();
        if (hasChoice && !list->currentItem()) list->setCurrentItem(item);
    }
    return list;
}

void DialogAddVideoSourceWindow::showForm(const SourceKind& kind)
{
    SourceForm*& form = m_forms[kind.type];
    if (!form) {
        form = kind.createForm();
        m_pages->addWidget(form);
        connect(form, &SourceForm::completeChanged, this, &DialogAddVideoSourceWindow::updateOkButton);
        connect(form, &SourceForm::confirmed, this, &QDialog::accept);
    }
    m_pages->setCurrentWidget(form);
    updateOkButton();
}

SourceForm* DialogAddVideoSourceWindow::currentForm() const
{
    return static_cast<SourceForm*>(m_pages->currentWidget());
}

void DialogAddVideoSourceWindow::updateOkButton()
{
    m_okButton->setEnabled(currentForm()->isComplete());
}

void DialogAddVideoSourceWindow::accept()
{
    if (!currentForm()->isComplete()) return;
    const QString deviceId = m_scene.graph() ? currentForm()->addTo(m_scene) : QString();
    if (deviceId.isEmpty())
        return MessageDialog::inform(this, uiText("LAB_BTN_ADD_SOURCE"), uiText("LAB_SOURCE_NOT_ADDED"));
    m_scene.select(deviceId);
    FramelessDialog::accept();
    const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(deviceId, true);
    emit CSceneManager::singleton()->showEditWindow(deviceId, info && info->bDefaultNoiseReduce);
}
