#include "Doldraven/UiController/Streaming/widgetStreamPlatformItem.h"

#include "Doldraven/UiController/Streaming/StreamPlatforms.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>

widgetStreamPlatformItem::widgetStreamPlatformItem(const StreamProfileInfo2& target, QWidget* parent)
    : QWidget(parent), m_strId(target.id)
{
    setAttribute(Qt::WA_StyledBackground);
    setFixedHeight(48);
    Look::setClass(this, "row");

    auto* name = new ElidedLabel("lbName", "rowName");
    name->setFullText(target.displayName());

    const QSize size = isPortraitTarget(target) ? target.size().transposed() : target.size();
    auto* mode = new QLabel(QStringLiteral("%1(fps%2)")
                                .arg(size.isEmpty() ? target.resolution : resolutionText(size))
                                .arg(target.fps));
    mode->setObjectName("lbProfile");
    Look::setClass(mode, "rowInfo");

    auto* enable = new QCheckBox;
    enable->setObjectName("cbEnable");
    enable->setChecked(target.enable);
    enable->setFixedWidth(40);
    enable->setFocusPolicy(Qt::TabFocus);
    Look::setClass(enable, "1");
    Texts::bindToolTip(enable, "LAB_STREAM_TARGET_SWITCH");
    connect(enable, &QCheckBox::toggled, this, [this](bool on) { emit enableToggled(m_strId, on); });

    auto* texts = new QVBoxLayout;
    texts->setSpacing(0);
    texts->addWidget(name);
    texts->addWidget(mode);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(12, 5, 4, 5);
    row->setSpacing(8);
    row->addLayout(texts, 1);
    row->addWidget(enable);
    row->addWidget(createMenuButton());
}

QWidget* widgetStreamPlatformItem::createMenuButton()
{
    QPushButton* button = Build::iconButton("btnTargetMenu", "rowMenu", "LAB_STREAM_TARGET_MENU");

    auto* menu = new QMenu(button);
    menu->installEventFilter(Tool::getInstance()->menuFixer);
    connect(button, &QPushButton::clicked, menu, [menu] { menu->popup(QCursor::pos()); });
    const auto add = [&](const char* objectName, const char* textId, auto signal) {
        QAction* action = menu->addAction(QString());
        action->setObjectName(objectName);
        Texts::bind(action, textId);
        connect(action, &QAction::triggered, this, [this, signal] { emit(this->*signal)(m_strId); });
    };
    add("actionEdit", "LAB_EDIT_SOURCE", &widgetStreamPlatformItem::editPlatform);
    add("actionDelete", "LAB_DELETE_SOURCE", &widgetStreamPlatformItem::removePlatform);
    return button;
}
