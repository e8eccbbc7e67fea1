#include "Doldraven/UiController/AudioEffects/RadioBtnAudioConfig.h"
#include "ui/Build.h"
#include "ui/PopupFixers.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"
#include <QButtonGroup>
#include <QMenu>
#include <QPushButton>
#include <QRadioButton>

namespace {

constexpr QSize tileSize(120, 130);
constexpr int imageHeight = 92;
constexpr int thumbnailSize = 36;

class TileButton : public QRadioButton {
public:
    using QRadioButton::QRadioButton;

protected:
    bool hitButton(const QPoint& position) const override { return rect().contains(position); }
};

} // namespace

RadioBtnAudioConfig::RadioBtnAudioConfig(QButtonGroup* group, QWidget* parent)
    : QWidget(parent), m_button(Build::add<TileButton>(Build::column(this), "rbtn", "profileRadioBtn")),
      m_name(new ElidedLabel("labName", {})),
      m_menuButton(Build::iconButton("btnProfileMenu", "rowMenu", "LAB_SOURCE_MENU"))
{
    setObjectName("RadioBtnAudioConfig");
    setFixedSize(tileSize);
    m_button->setFixedSize(tileSize);
    m_button->setFocusPolicy(Qt::TabFocus);
    m_button->hide();
    if (group) group->addButton(m_button);

    QVBoxLayout* column = Build::column(m_button, {12, 0, 12, 0});
    m_image = Build::add<QLabel>(column, "labImage");
    m_image->setFixedHeight(imageHeight);
    m_image->setAlignment(Qt::AlignCenter);
    m_name->setAlignment(Qt::AlignCenter);
    m_name->setProperty("DefaultTextSize", "txt12");
    column->addWidget(m_name);
    m_menuButton->setParent(m_button);
    m_menuButton->move(tileSize.width() - m_menuButton->width() - 4, 4);
    m_menuButton->hide();

    auto* menu = new QMenu(m_menuButton);
    menu->installEventFilter(new MenuPosFixerEventFilter(menu));
    const auto addEntry = [&](const char* name, const char* textId, auto action) {
        QAction* entry = menu->addAction(QString(), this, action);
        entry->setObjectName(name);
        Texts::bind(entry, textId);
    };
    addEntry("actionRename", "LAB_RENAME", [this] { emit onRename(configName()); });
    addEntry("actionDelete", "LAB_DELETE", &RadioBtnAudioConfig::onDeleteBtnClicked);

    connect(m_menuButton, &QPushButton::clicked, menu, [this, menu] {
        m_menuButton->hide();
        menu->popup(QCursor::pos());
    });
    connect(m_button, &QRadioButton::clicked, this, [this] { emit onClick(); });
    connect(m_button, &QRadioButton::toggled, this, [this](bool on) { emit onToggle(m_strConfigId, on); });
}

QString RadioBtnAudioConfig::configName() const
{
    return m_name->fullText();
}

void RadioBtnAudioConfig::setConfigName(const QString& name)
{
    m_name->setFullText(name);
    m_button->setAccessibleName(name);
}

void RadioBtnAudioConfig::setThumbnilImage(const QString& path)
{
    m_image->setPixmap(QIcon(path).pixmap(thumbnailSize));
    m_button->setVisible(!path.isEmpty());
}

void RadioBtnAudioConfig::setChecked(bool checked)
{
    m_button->setChecked(checked);
}

void RadioBtnAudioConfig::enterEvent(QEnterEvent*)
{
    m_menuButton->setVisible(m_bIsAllowDelete);
}

void RadioBtnAudioConfig::leaveEvent(QEvent*)
{
    m_menuButton->hide();
}
