#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogInfo.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>

using Build::add;

namespace {

constexpr int Width = 500;
constexpr int SideMargin = 16;

} // namespace

DialogInfo::DialogInfo(QWidget* parent)
    : QDialog(parent, Qt::Tool | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint)
{
    QVBoxLayout* frame = Build::column(add<QWidget>(Build::column(this), {}, "Hex868686"), {1, 1, 1, 1});
    QVBoxLayout* texts =
        Build::column(add<QWidget>(frame, {}, "Hex272727"), {SideMargin, 8, SideMargin, 8}, 4);
    m_title = add<QLabel>(texts, "label_2", "effectTitle");
    m_detail = add<QLabel>(texts, "label", "effectDescription");
    Texts::bind(m_title, "LAB_HDCP_FUNCTION_INFO");
    Texts::bind(m_detail, "LAB_HDCP_FUNCTION_INFO_DETAIL");
    for (QLabel* label : {m_title, m_detail}) label->setWordWrap(true);
    texts->addStretch();
}

void DialogInfo::showEvent(QShowEvent* event)
{
    constexpr int TextWidth = Width - 2 * SideMargin - 2;
    const int height = m_title->heightForWidth(TextWidth) + m_detail->heightForWidth(TextWidth) + 24;
    setFixedSize(Width, std::clamp(height, 140, 420));
    QDialog::showEvent(event);
}
