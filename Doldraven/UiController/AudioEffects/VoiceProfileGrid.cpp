#include "Doldraven/UiController/AudioEffects/VoiceProfileGrid.h"
#include "Doldraven/UiController/AudioEffects/RadioBtnAudioConfig.h"
#include "Doldraven/UiController/AudioEffects/widgetAudioProfile.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QButtonGroup>
#include <QPushButton>
#include <QScrollArea>

namespace {

constexpr int Columns = 3;

QString thumbnailOf(const QString& configType)
{
    return Look::iconPath(configType == VoiceProfileStore::Man     ? "ic_man_n"
                          : configType == VoiceProfileStore::Woman ? "ic_woman_n"
                                                                   : "ic_customize_n");
}

} // namespace

VoiceProfileGrid::VoiceProfileGrid(widgetAudioProfile& profiles)
    : m_profiles(profiles), m_group(new QButtonGroup(this)),
      m_add(Build::iconButton("addBtn", "groupBtn", "LAB_ADD_VOICE_EFFECTS"))
{
    setObjectName("widgetAudioProfile");
    QVBoxLayout* page = Build::column(this);
    QHBoxLayout* head = Build::row(Build::add<QWidget>(page, "profileHead"), {16, 12, 10, 12}, 8);
    Texts::bind(Build::add<QLabel>(head, "label"), "LAB_VOICE_EFFECTS_PROFILE");
    m_add->setIcon(Look::icon("ic_add"));
    m_add->setIconSize(PanelWidgets::iconSize);
    head->addWidget(m_add);
    Build::add<QLabel>(page, "line", "line")->setFixedHeight(1);

    auto* scroll = Build::add<QScrollArea>(page, "scrollArea");
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidgetResizable(true);
    scroll->setWidget(new QWidget);
    Look::setClass(scroll->widget(), "Hex272727");
    m_grid = Build::layOut<QGridLayout>(scroll->widget(), {16, 16, 16, 16}, 8);
    m_grid->setAlignment(Qt::AlignTop);

    connect(m_add, &QPushButton::clicked, this, &VoiceProfileGrid::askToAdd);
    refreshAudioConfigList();
}

// The plug-ins always use profile 0, so another one would have no effect.
void VoiceProfileGrid::showEvent(QShowEvent*)
{
    m_add->setEnabled(false);
}

void VoiceProfileGrid::refreshAudioConfigList(int checkedNumber)
{
    // One of the tiles may be emitting a signal.
    for (RadioBtnAudioConfig* tile : std::exchange(m_tiles, {})) {
        m_grid->removeWidget(tile);
        tile->hide();
        tile->deleteLater();
    }
    if (!m_profiles.store()) return;

    const auto profiles = m_profiles.store()->loadProfileList();
    for (const int number : profiles.keys()) {
        RadioBtnAudioConfig* tile = addTile();
        tile->setConfigId(VoiceProfileStore::idOf(number));
        tile->setConfigName(profiles[number].name);
        tile->setThumbnilImage(thumbnailOf(profiles[number].configType));
        tile->updateDeleteBtn(number >= VoiceProfileStore::FirstUserProfile);
        tile->setChecked(number == checkedNumber);
        connect(tile, &RadioBtnAudioConfig::onRename, this,
                [this, number](const QString& name) { askToRename(number, name); });
        connect(tile, &RadioBtnAudioConfig::onDeleteBtnClicked, this,
                [this, number, tile] { askToDelete(number, tile->configName()); });
    }
    while (m_tiles.size() < Columns) addTile()->setConfigId("-");
}

RadioBtnAudioConfig* VoiceProfileGrid::addTile()
{
    auto* tile = new RadioBtnAudioConfig(m_group, m_grid->parentWidget());
    m_grid->addWidget(tile, m_tiles.size() / Columns, m_tiles.size() % Columns);
    tile->show();
    m_tiles << tile;
    return tile;
}

MessageDialog* VoiceProfileGrid::createNameQuestion(const char* titleId, const QString& name)
{
    QStringList taken;
    for (const auto& profile : m_profiles.store()->loadProfileList()) taken << profile.name;
    MessageDialog* question = MessageDialog::create(this, uiText(titleId));
    question->setMode(MessageDialog::TextInput);
    question->setText(uiText("LAB_VOICE_EFFECTS_PROFILE_NAME"));
    question->setButtonInfo(true, uiText("LAB_OK"), true, uiText("LAB_BTN_CANCEL"));
    question->setInitInputString(name);
    question->setExistText(taken);
    return question;
}

void VoiceProfileGrid::askToAdd()
{
    if (!m_profiles.store()) return;
    const QString proposal = m_profiles.store()->nextProfileName(VoiceProfileStore::Neutral);
    MessageDialog* question = createNameQuestion("LAB_ADD_VOICE_EFFECTS", proposal);
    question->initCompareString(proposal);
    connect(question, &QDialog::accepted, this, [this, question] {
        m_profiles.addProfile({question->getTextBoxString(), VoiceProfileStore::Neutral});
    });
    question->open();
}

void VoiceProfileGrid::askToRename(int number, const QString& name)
{
    if (!m_profiles.store()) return;
    MessageDialog* question = createNameQuestion("LAB_RENAME", name);
    connect(question, &QDialog::accepted, this,
            [this, question, number] { m_profiles.renameProfile(number, question->getTextBoxString()); });
    question->open();
}

void VoiceProfileGrid::askToDelete(int number, const QString& name)
{
    const auto* question = MessageDialog::ask(this, uiText("LAB_POPUP_TITLE_DELETE_PROFILE"),
                                              uiText("LAB_DELETE_PROFILE"), name, uiText("LAB_DELETE"));
    connect(question, &QDialog::accepted, this, [this, number] { m_profiles.deleteProfile(number); });
}
