#include "plugins/AutoFramingVideo/WidgetToolTip.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QScreen>

using Build::add;

namespace {

void addPicture(QBoxLayout* layout, const char* icon, int size)
{
    add<QLabel>(layout, {})->setPixmap(Look::icon(icon).pixmap(size));
}

QLabel* addText(QBoxLayout* layout, const char* textId)
{
    auto* label = add<QLabel>(layout, {}, "effectLabel");
    Texts::bind(label, textId);
    return label;
}

} // namespace

WidgetToolTip::WidgetToolTip(QWidget* parent) : QWidget(parent, Qt::ToolTip)
{
    Look::setClass(this, "popupFrame");
    setAttribute(Qt::WA_StyledBackground);
    setFixedWidth(560);
    QVBoxLayout* page = Build::column(this, {1, 1, 1, 1});
    Build::row(add<QWidget>(page, "titleContent"), {16, 8, 16, 8}, 0);
    addText(static_cast<QBoxLayout*>(page->itemAt(0)->widget()->layout()), "LAB_GESTIRE_TITLE");
    add<QFrame>(page, {}, "effectLine")->setFixedHeight(1);

    QVBoxLayout* content = Build::column(add<QWidget>(page, {}), {16, 16, 16, 16}, 16);
    QHBoxLayout* sentence = Build::row(add<QWidget>(content, {}), {}, 8);
    addPicture(sentence, "ic_hand", 24);
    sentence->setStretchFactor(addText(sentence, "LAB_GESTIRE_CONTENT_2"), 1);

    // Hold up a hand for a while, and the camera follows.
    QHBoxLayout* story = Build::row(add<QWidget>(content, "gesturePicture"), {0, 32, 0, 32}, 24);
    story->addStretch();
    addPicture(story, "img_gesture_hand", 112);
    addPicture(story, "ic_next", 20);
    addPicture(story, "img_gesture_time", 112);
    addPicture(story, "ic_next", 20);
    addPicture(story, "img_gesture_framing", 112);
    story->addStretch();
}

void WidgetToolTip::showAt(const QPoint& globalPosition)
{
    adjustSize();
    const QRect area = parentWidget()->screen()->availableGeometry();
    move(std::clamp(globalPosition.x(), area.left(), std::max(area.left(), area.right() - width())),
         std::clamp(globalPosition.y(), area.top(), std::max(area.top(), area.bottom() - height())));
    show();
}
