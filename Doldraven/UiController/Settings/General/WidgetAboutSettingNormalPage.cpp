#include "Doldraven/UiController/Settings/General/WidgetAboutSettingNormalPage.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Settings/General/VersionList.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "platform/screen/blank.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include "ui/widgets/BYMouseEventLabel.h"
#include "ui/widgets/ElidedLabel.h"
#include "web/QorvServerController.h"
#include <QCheckBox>
#include <QFileDialog>
#include <QLabel>
#include <QPushButton>

namespace {

// Those without texts are not offered.
constexpr struct {
    const char* nameId;
    const char* language;
} languages[] = {{"LAB_Global", "en_US"}, {"LAB_CHINA", "zh_CN"},  {"LAB_FRANCE", "fr_FR"},
                 {"LAB_JAPAN", "ja_JP"},  {"LAB_RUSSIA", "ru_RU"}, {"LAB_SOUTH", "ko_KR"},
                 {"LAB_SPAIN", "es_ES"},  {"LAB_TAIWAN", "zh_TW"}, {"LAB_THAILAND", "th_TH"},
                 {"LAB_GERMANY", "de_DE"}};

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

void addLine(QVBoxLayout* page)
{
    Build::add<QLabel>(page, {}, "line")->setFixedHeight(1);
}

QString createVideosFolder()
{
    QDir().mkpath(videosFolder());
    return videosFolder();
}

void setCheckedSilently(QCheckBox* box, bool checked)
{
    const QSignalBlocker blocker(box);
    box->setChecked(checked);
}

} // namespace

WidgetAboutSettingNormalPage::WidgetAboutSettingNormalPage(QWidget* parent) : QWidget(parent)
{
    const AutoLogger trace("WidgetAboutSettingNormalPage::WidgetAboutSettingNormalPage");
    setObjectName("WidgetAboutSettingNormalPage");
    QVBoxLayout* page = Build::column(this, {16, 16, 16, 16}, 12);
    m_lockedNote = Build::addText(page, "rowInfo", "LAB_GENERAL_LOCKED_ON_AIR", "labelLocked");
    createLanguageList(page);
    createFolderRow(page);
    addLine(page);
    createSwitches(page);
    addLine(page);
    m_versions = Build::add<VersionList>(page, "containerFwVersion");
    addLine(page);
    createUsageDataRows(page);
    page->addStretch();
    Build::addText(page, "rowInfo", "LAB_SETTINGS_APPLY_AT_ONCE", "labelNotice");

    connect(&OnAirState::instance(), &OnAirState::changed, this, &WidgetAboutSettingNormalPage::updateLock);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this, [this] {
        if (isVisible()) m_versions->refresh();
    });
}

void WidgetAboutSettingNormalPage::createLanguageList(QVBoxLayout* page)
{
    m_language = new BYCombobox;
    m_language->setObjectName("cbbLanguage");
    for (const auto& entry : languages)
        if (Texts::hasLanguage(entry.language))
            m_language->addItem(uiText(entry.nameId), QString(entry.language));
    Build::addField(page, "LAB_CAM_SETTING_LANGUAGE", m_language);
    connect(m_language, &QComboBox::currentIndexChanged, this, &WidgetAboutSettingNormalPage::chooseLanguage);
}

void WidgetAboutSettingNormalPage::createFolderRow(QVBoxLayout* page)
{
    auto* folder = new QWidget;
    folder->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    QHBoxLayout* row = Build::row(folder, {}, 12);
    m_folder = new ElidedLabel("lineEditSnapshotPath", "rowName");
    row->addWidget(m_folder, 1);
    m_changeFolder = Build::addButton(row, "btnChangePath", "LAB_CHANGE_PATH");
    Build::addField(page, "LAB_TXT_SAVE_PATH", folder);
    m_folderError = Build::addText(page, "errorLabel", "LAB_UNABLE_ACCESS", "labelErrorPath");
    connect(m_changeFolder, &QPushButton::clicked, this, &WidgetAboutSettingNormalPage::chooseFolder);
}

void WidgetAboutSettingNormalPage::createSwitches(QVBoxLayout* page)
{
    constexpr int afterHint = 12; // keeps it with the switch above it
    QVBoxLayout* rows = Build::column(Build::add<QWidget>(page, {}));
    m_noiseNotice = Build::addSwitch(rows, "cbNoiseNotify", "LAB_MICROPHONE_NOISE_REDUCT");
    connect(m_noiseNotice, &QCheckBox::toggled, this, [](bool on) {
        settings().setAlwaysNoiseNotify(on);
        settings().setCurrentNoiseNotify(on);
        CSceneManager::singleton()->rebuildAudioDeviceForNoiseNotify();
    });

    m_vSync = Build::addSwitch(rows, "cbVSync", "LAB_PREVIEW_VSYNC");
    QLabel* const hint = Build::addText(rows, "rowInfo", "LAB_VSYNC_MSG", "lbVSyncMsg");
    rows->addSpacing(afterHint);
    const bool hasBlank = vc::screen::DisplayBlank::isAvailable();
    m_vSync->parentWidget()->setVisible(hasBlank);
    hint->setVisible(hasBlank);
    connect(m_vSync, &QCheckBox::toggled, this, &WidgetAboutSettingNormalPage::switchVSync);

    m_autoUpdate = Build::addSwitch(rows, "blockAutoUpdateSwitch", "LAB_SOFTWARE_UPDATE");
    const bool hasService = QorvServerController::isSetUp();
    m_autoUpdate->parentWidget()->setEnabled(hasService);
    Build::addText(rows, "rowInfo", "LAB_WEB_NO_SERVICE", "labelNoUpdateService")->setHidden(hasService);
    connect(m_autoUpdate, &QCheckBox::toggled, this, [](bool on) {
        settings().setAutoUpdate(on);
        Ga4Library::getInstance()->sendAskForUpdate(on);
    });
    createUpdateRow(rows);
}

// Only there while a newer version is known.
void WidgetAboutSettingNormalPage::createUpdateRow(QVBoxLayout* rows)
{
    m_newVersion = Build::add<QWidget>(rows, "updateApWidget");
    QHBoxLayout* row = Build::row(m_newVersion, {}, 8);
    auto* version = Build::add<QLabel>(row, "labelNewVersion", "rowName");
    row->addStretch();
    auto* update = Build::addButton(row, "updateApBtn", "LAB_IMPLEMENT", "redBtn");

    VersionCheck* versions = VersionCheck::singleton();
    const auto showVersion = [=] {
        version->setText(
            uiText("LAB_NOTIFICATION_SW_VERSION_CAN_UP_TO_DATE").replace("{0}", versions->newApVersion()));
    };
    Texts::onLanguageChange(version, showVersion);
    m_newVersion->setVisible(versions->hasNewApVersion());
    connect(versions, &VersionCheck::onApHasNewVersion, m_newVersion, [=, this](bool hasNewVersion) {
        showVersion();
        m_newVersion->setVisible(hasNewVersion);
    });
    connect(update, &QPushButton::clicked, versions, [versions] {
        Ga4Library::getInstance()->sendUpdateSwButton();
        emit versions->updateRequested();
    });
}

void WidgetAboutSettingNormalPage::createUsageDataRows(QVBoxLayout* page)
{
    QHBoxLayout* row = Build::row(Build::add<QWidget>(page, "containerGa"), {}, 8);
    m_usageData = Build::add<QCheckBox>(row, "cbAllowGa");
    m_usageData->setFocusPolicy(Qt::TabFocus);
    auto* description = Build::add<BYMouseEventLabel>(row, "desAllowGa", "rowName");
    description->setWordWrap(true);
    description->setBuddy(m_usageData);
    row->setStretchFactor(description, 1);
    Texts::bind(description, "LAB_CAM_SETTING_GA_DES");
    connect(description, &BYMouseEventLabel::MouseReleaseSignal, m_usageData, &QCheckBox::click);
    connect(m_usageData, &QCheckBox::toggled, this, [](bool agree) { settings().setAgreeGa(agree); });

    const QString statement = Endpoints::value("Support/Privacy");
    auto* privacy = Build::addButton(page, "btnPrivacy", "LAB_CAM_SETTING_PRIVACY");
    page->setAlignment(privacy, Qt::AlignLeft);
    privacy->setHidden(statement.isEmpty());
    connect(privacy, &QPushButton::clicked, this, [statement] { Desktop::openAddress(statement); });
}

void WidgetAboutSettingNormalPage::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    updateUi();
}

void WidgetAboutSettingNormalPage::updateUi()
{
    const AutoLogger trace("WidgetAboutSettingNormalPage::updateUi");
    const QSignalBlocker blocker(m_language);
    // The system's language may have no texts; then the window is in English.
    m_language->setCurrentIndex(qMax(0, m_language->findData(Texts::language())));
    setCheckedSilently(m_noiseNotice, settings().getAlwaysNoiseNotify());
    setCheckedSilently(m_vSync, settings().getOpenVSync());
    setCheckedSilently(m_autoUpdate, settings().getAutoUpdate());
    setCheckedSilently(m_usageData, settings().getAgreeGa());
    updateLock();
    m_newVersion->setVisible(VersionCheck::singleton()->hasNewApVersion());
    m_versions->refresh();

    const QString stored = settings().getSnapshotPath();
    m_folder->setFullText(QDir::toNativeSeparators(Tool::vireocastPath(stored)));
    m_folderError->hide();
    Background::later([stored] { return QFileInfo(stored).isDir() ? stored : createVideosFolder(); }, this,
                      [this, stored, choice = m_lastChoice](const QString& folder) {
                          if (folder != stored && isValid(choice)) useFolder(folder);
                      });
}

void WidgetAboutSettingNormalPage::updateLock()
{
    const bool locked = OnAirState::instance().isOnAir();
    m_lockedNote->setVisible(locked);
    m_changeFolder->setDisabled(locked);
    m_vSync->parentWidget()->setDisabled(locked);
}

void WidgetAboutSettingNormalPage::chooseLanguage(int index)
{
    const QString language = m_language->itemData(index).toString();
    settings().setAppLanguage(language);
    Texts::setLanguage(language);
    Tool::updateFontList(language);
    Ga4Library::getInstance()->updateLanguage(QString(language).replace('_', '-'));
}

void WidgetAboutSettingNormalPage::chooseFolder()
{
    QFileDialog* chooser = PanelWidgets::saveFolderChooser(this, settings().getSnapshotPath());
    connect(chooser, &QFileDialog::fileSelected, this, [this](const QString& folder) {
        const auto makeUsable = [folder] {
            QString path = folder;
            return Tool::ensureVireocastPath(path) ? folder : createVideosFolder();
        };
        Background::later(makeUsable, this, [this, folder, choice = ++m_lastChoice](const QString& usable) {
            if (!isValid(choice)) return;
            m_folderError->setVisible(usable != folder);
            useFolder(usable);
        });
    });
    PanelWidgets::openAndDelete(chooser);
}

// While a slow drive was being waited for, a recording may have begun or the user may have chosen again.
bool WidgetAboutSettingNormalPage::isValid(int choice) const
{
    return choice == m_lastChoice && !OnAirState::instance().isOnAir();
}

void WidgetAboutSettingNormalPage::useFolder(const QString& folder)
{
    settings().setSnapshotPath(folder);
    m_folder->setFullText(QDir::toNativeSeparators(Tool::vireocastPath(folder)));
}

void WidgetAboutSettingNormalPage::switchVSync(bool on)
{
    // A recording may begin between the press and the release of the mouse button.
    if (OnAirState::instance().isOnAir()) return setCheckedSilently(m_vSync, settings().getOpenVSync());
    settings().setOpenVSync(on);
    emit OnAirState::instance().rebuildRequested();
}
