#include "Doldraven/UiController/Profile/DialogNewTovikWindow.h"

#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Profile/WidgetProfileItem.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QStackedWidget>

namespace {

struct KindPage {
    // The style sheet selects the page's illustration by this name.
    const char* objectName;
    const char* descriptionId;
};

// In the order of ProfileUiMode.
constexpr KindPage KIND_PAGES[] = {
    {"streamMode", "LAB_COMPUTER LIVE_CONTENT"},
    {"portraitMode", "LAB_MOBILE_LIVE_CONTENT"},
    {"dualMode", "LAB_DUAL_MODE_CONTENT"},
    {"voiceMode", "LAB_VOICE_MODE_CONTENT"},
};

QWidget* createPage(ProfileUiMode mode)
{
    auto* illustration = new QLabel;
    illustration->setObjectName(KIND_PAGES[mode].objectName);
    illustration->setFixedSize(140, 140);

    auto* page = new QWidget;
    QVBoxLayout* column = Build::column(page, {}, 8);
    Build::addText(column, "pageTitle", BUILT_IN_PROFILES[mode]);
    Build::addText(column, "pageDescription", KIND_PAGES[mode].descriptionId);
    column->addStretch();
    column->addWidget(illustration, 0, Qt::AlignRight);
    return page;
}

} // namespace

DialogNewTovikWindow::DialogNewTovikWindow(QWidget* parent) : FramelessDialog(parent)
{
    setObjectName("DialogNewTovikWindow");
    setTitleId("LAB_TOVIK_POPUP_SELECT_USE");
    setCloseButtonVisible(false);
    setFixedSize(822, 374);

    m_kinds = new QListWidget;
    m_kinds->setObjectName("situationListWidget");
    m_kinds->setFixedWidth(260);
    Look::setClass(m_kinds, "tovikListItem");
    PanelWidgets::keepCurrentSelected(m_kinds);
    auto* pages = new QStackedWidget;
    pages->setObjectName("functionFeatureStackedWidget");
    for (const ProfileUiMode mode : {PROFILE_LANDSCAPE, PROFILE_PORTRAIT, PROFILE_DUAL, PROFILE_VOICE}) {
        auto* item = new QListWidgetItem(m_kinds);
        item->setSizeHint({0, WidgetProfileItem::Height});
        m_kinds->setItemWidget(item, new WidgetProfileItem(BUILT_IN_PROFILES[mode], mode));
        pages->addWidget(createPage(mode));
    }
    connect(m_kinds, &QListWidget::currentRowChanged, pages, &QStackedWidget::setCurrentIndex);
    m_kinds->setCurrentRow(PROFILE_LANDSCAPE);

    // The name field shares its cell with the pages, left of their illustration.
    auto* right = new QGridLayout;
    right->setContentsMargins(16, 16, 16, 16);
    right->setSpacing(16);
    right->addWidget(pages, 0, 0);
    right->addWidget(createNameArea(), 0, 0, Qt::AlignLeft | Qt::AlignBottom);
    right->addLayout(createButtons(), 1, 0);

    auto* columns = new QHBoxLayout(body());
    columns->setContentsMargins(0, 0, 0, 0);
    columns->setSpacing(0);
    columns->addWidget(m_kinds);
    columns->addLayout(right);

    const auto followDevices = [this] { setDualModeAvailable(hasDualStreamProfileDevice()); };
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this, followDevices);
    connect(DeviceManager::singleton(), &DeviceManager::finishInit, this, followDevices);
    followDevices();
    setCompactLayout(true);
}

QWidget* DialogNewTovikWindow::createNameArea()
{
    m_name = new QLineEdit;
    m_name->setObjectName("msgLineEdit");
    m_name->setFixedSize(386, 32);
    connect(m_name, &QLineEdit::textChanged, this, &DialogNewTovikWindow::updateOkButton);

    m_nameArea = new QWidget;
    QVBoxLayout* column = Build::column(m_nameArea, {}, 6);
    Build::addText(column, "fieldName", "LAB_POPUP_PROFILE_NAME");
    column->addWidget(m_name);
    m_nameError = Build::addText(column, "errorLabel", "LAB_PROFILE_NAME_TAKEN");
    Build::keepPlace(m_nameError);
    return m_nameArea;
}

// The list reaches down to the dialog's edge, so the buttons cannot use the base class's full-width row.
QLayout* DialogNewTovikWindow::createButtons()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(16);
    row->addStretch();
    const auto add = [row](const char* objectName, const char* textId, const char* cssClass) {
        auto* button = new QPushButton;
        button->setObjectName(objectName);
        button->setMinimumSize(120, 32);
        Look::setClass(button, cssClass);
        Texts::bind(button, textId);
        row->addWidget(button);
        return button;
    };
    m_ok = add("btnOk", "LAB_OK", "redBtn");
    m_ok->setDefault(true);
    m_cancel = add("btnCancel", "LAB_BTN_CANCEL", "normalBtn");
    connect(m_ok, &QPushButton::clicked, this, &QDialog::accept);
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);
    return row;
}

void DialogNewTovikWindow::setCompactLayout(bool askForName)
{
    m_askForName = askForName;
    m_nameArea->setVisible(askForName);
    m_cancel->setVisible(askForName);
    (askForName ? static_cast<QWidget*>(m_name) : m_kinds)->setFocus();
    updateOkButton();
}

void DialogNewTovikWindow::setExistText(const QStringList& names)
{
    m_listExistText = names;
    updateOkButton();
}

bool DialogNewTovikWindow::hasDualStreamProfileDevice()
{
    return std::ranges::any_of(DeviceManager::singleton()->getSupportVideoDeviceList(),
                               [](const VideoDeviceInfo& device) {
                                   return device.pInfo && device.pInfo->flag("SupportDualStreamProfile");
                               });
}

void DialogNewTovikWindow::setDualModeAvailable(bool available)
{
    if (!available && getLastSelectMode() == PROFILE_DUAL) m_kinds->setCurrentRow(PROFILE_LANDSCAPE);
    m_kinds->setRowHidden(PROFILE_DUAL, !available);
}

void DialogNewTovikWindow::resetPage()
{
    m_name->clear();
    m_strProfileName.clear();
}

ProfileUiMode DialogNewTovikWindow::getLastSelectMode() const
{
    return ProfileUiMode(qMax(0, m_kinds->currentRow()));
}

void DialogNewTovikWindow::updateOkButton()
{
    const bool usable = !m_askForName || isFreeProfileName(m_name->text(), m_listExistText);
    m_ok->setEnabled(usable);
    m_nameError->setVisible(!usable && !m_name->text().trimmed().isEmpty());
}

void DialogNewTovikWindow::accept()
{
    m_strProfileName = m_askForName ? m_name->text() : BUILT_IN_PROFILES[getLastSelectMode()];
    FramelessDialog::accept();
}

void DialogNewTovikWindow::keyPressEvent(QKeyEvent* event)
{
    if (m_askForName || event->key() != Qt::Key_Escape) FramelessDialog::keyPressEvent(event);
}
