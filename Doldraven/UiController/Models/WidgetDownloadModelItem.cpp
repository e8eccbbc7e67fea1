#include "Doldraven/UiController/Models/WidgetDownloadModelItem.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>

using Build::add;
using State = PluginModels::State;

namespace {

struct Face {
    const char* textId;
    const char* button; // its object name; null for none
    const char* buttonTextId;
    const char* buttonClass = "normalBtn";
};

Face faceOf(State state)
{
    switch (state) {
    case State::NotSupported:
        return {"LAB_COMPUTER_SPEC_DO_NOT_MATCH"};
    case State::Missing:
        return {"LAB_MODULE_MISSING", "btnInstall", "LAB_INSTALL", "redBtn"};
    case State::Downloading:
        return {"LAB_DOWNLOADING", "btnCancel", "LAB_CANCEL"};
    case State::Finishing:
        return {"LAB_MODULE_FINISHING"};
    case State::Installed:
        return {"LAB_INSTALLED", "btnDelete", "LAB_REMOVE_MODULE"};
    case State::RemovalPending:
        return {"LAB_PEDING", "btnCancelRemove", "LAB_CANCEL"};
    }
    return {};
}

QLabel* addLabel(QBoxLayout* layout, const char* name, const char* cssClass)
{
    auto* label = add<QLabel>(layout, name, cssClass);
    label->setWordWrap(true);
    return label;
}

} // namespace

WidgetDownloadModelItem::WidgetDownloadModelItem(IPluginInterface& plugin, QWidget* parent)
    : QWidget(parent), m_plugin(plugin), m_models(PluginModels::of(plugin))
{
    setObjectName("WidgetDownloadModelItem");
    QVBoxLayout* column = Build::column(this);
    m_head = add<QWidget>(column, "hTitle");
    QVBoxLayout* head = Build::column(m_head, {16, 12, 16, 12}, 4);
    m_title = addLabel(head, "labelTitle", "effectTitle");
    m_title->setMinimumHeight(32);
    m_description = addLabel(head, "labelDescription", "effectDescription");
    add<QFrame>(column, "line", "effectLine")->setFixedHeight(1);

    QVBoxLayout* body = Build::column(add<QWidget>(column, "vDown"), {16, 16, 16, 16}, 12);
    m_text = addLabel(body, "labelState", "effectLabel");
    connect(m_text, &QLabel::linkActivated, this, [](const QString& link) { Desktop::openAddress(link); });
    m_progress = add<QProgressBar>(body, "progressBar");
    m_progress->setTextVisible(false);
    m_error = addLabel(body, "labelError", "errorLabel");
    m_button = add<QPushButton>(body, {});
    m_button->setFixedHeight(32);
    m_button->setFocusPolicy(Qt::TabFocus);
    m_button->setAutoDefault(false);

    connect(m_button, &QPushButton::clicked, this, &WidgetDownloadModelItem::onButtonClicked);
    connect(&m_models, &PluginModels::changed, this, &WidgetDownloadModelItem::updateState);
    Texts::onLanguageChange(this, [this] { updateState(); });
}

void WidgetDownloadModelItem::updateState()
{
    const State state = m_models.state();
    const Face face = faceOf(state);
    m_head->setHidden(m_models.isUsable());
    m_title->setText(m_plugin.getName());
    m_description->setText(m_plugin.getDescription());
    m_description->setHidden(m_description->text().isEmpty());

    QString text = uiText(face.textId);
    if (state == State::Downloading)
        text = m_models.persent() < 100 ? text + QStringLiteral(" %1%").arg(m_models.persent())
                                        : uiText("LAB_MODULE_UNPACKING");
    if (const QString help = m_plugin.getHelpLink(); state == State::NotSupported && !help.isEmpty())
        text += QStringLiteral(" <a href=\"%1\" style=\"color: %2\">%3</a>")
                    .arg(help.toHtmlEscaped(), Look::color("chosen").name(), uiText("LAB_FAQ"));
    m_text->setText(text);
    m_progress->setVisible(state == State::Downloading);
    m_progress->setValue(m_models.persent());
    m_error->setText(m_models.failure());
    m_error->setHidden(m_models.failure().isEmpty());

    m_button->setVisible(face.button);
    if (!face.button) return;
    m_button->setObjectName(face.button);
    m_button->setText(uiText(face.buttonTextId));
    Look::setClass(m_button, face.buttonClass);
}

void WidgetDownloadModelItem::onButtonClicked()
{
    switch (m_models.state()) {
    case State::Missing:
        return m_models.install();
    case State::Downloading:
        return confirm("LAB_STOP_INSTALL", "LAB_CANCEL_INSTALL_AI_SUB", &PluginModels::cancelInstallation);
    case State::Installed:
        return confirm("LAB_REMOVE_MODULE", "LAB_REMOVE_MODULE_CONTANT", &PluginModels::remove);
    case State::RemovalPending:
        return m_models.cancelRemoval();
    default:
        return;
    }
}

void WidgetDownloadModelItem::confirm(const char* titleId, const char* textId, void (PluginModels::*action)())
{
    MessageDialog* question = MessageDialog::ask(window(), uiText(titleId), uiText(textId), {},
                                                 uiText("LAB_YES"), uiText("LAB_NO"));
    connect(question, &QDialog::accepted, &m_models, action);
    // The download may end before the answer.
    connect(&m_models, &PluginModels::changed, question,
            [question, &models = m_models, asked = m_models.state()] {
                if (models.state() != asked) question->reject();
            });
}
