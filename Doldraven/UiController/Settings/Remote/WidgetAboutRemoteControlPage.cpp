#include "Doldraven/UiController/Settings/Remote/WidgetAboutRemoteControlPage.h"
#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/UiController/Settings/Remote/DialogWebSocketQrCode.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "web/admission/LocalAddress.h"
#include <QCheckBox>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

namespace {

constexpr int largestPort = 65535;

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

bool listensOnStoredPort()
{
    const WebsocketManager* const server = WebsocketManager::singleton();
    return server->isServerListening() && server->listeningPort() == settings().getWebSocketPort();
}

// Returns 0 for any other text.
int portIn(const QString& text)
{
    const int port = text.trimmed().toInt();
    return port > 0 && port <= largestPort ? port : 0;
}

// A field that is left with an incomplete port returns to the stored one.
class PortValidator : public QIntValidator {
public:
    explicit PortValidator(QObject* parent) : QIntValidator(1, largestPort, parent) {}
    void fixup(QString& text) const override { text = QString::number(settings().getWebSocketPort()); }
};

QVBoxLayout* addSection(QVBoxLayout* page, const char* objectName)
{
    return Build::column(Build::add<QWidget>(page, objectName), {}, 12);
}

QLineEdit* createField(const char* objectName)
{
    auto* field = new QLineEdit;
    field->setObjectName(objectName);
    return field;
}

// Setting a text again would remove the selection that the user is about to copy.
void showText(QLineEdit* field, const QString& text)
{
    if (field->text() != text) field->setText(text);
}

} // namespace

WidgetAboutRemoteControlPage::WidgetAboutRemoteControlPage(QWidget* parent)
    : QWidget(parent), m_address(createField("lineEditIpValue")), m_port(createField("lineEditPortValue")),
      m_password(createField("editPassword"))
{
    setObjectName("WidgetAboutRemoteControlPage");
    QVBoxLayout* page = Build::column(this, {16, 16, 16, 16}, 24);
    createConnectionInfo(page);
    createAuthentication(page);
    page->addStretch();
    showSettings();

    // Nothing announces that the computer has joined another network.
    auto* addressCheck = new QTimer(this);
    addressCheck->callOnTimeout(this, [this] {
        if (isVisible()) showText(m_address, LocalAddress::find());
    });
    addressCheck->start(std::chrono::seconds(3));

    // textEdited() leaves out what the page itself writes.
    connect(m_port, &QLineEdit::textEdited, this, &WidgetAboutRemoteControlPage::checkPort);
    connect(m_port, &QLineEdit::editingFinished, this, &WidgetAboutRemoteControlPage::applyPort);
    connect(m_requirePassword, &QCheckBox::clicked, this, &WidgetAboutRemoteControlPage::applyAuthentication);
    connect(m_password, &QLineEdit::editingFinished, this,
            &WidgetAboutRemoteControlPage::applyAuthentication);
}

void WidgetAboutRemoteControlPage::createConnectionInfo(QVBoxLayout* page)
{
    QVBoxLayout* section = addSection(page, "containerConnInfo");
    Texts::bind(Build::add<QLabel>(section, {}, "groupTitle"), "LAB_WEBSOCKET_CONNECTION_INFO");
    Build::add<QLabel>(section, {}, "line")->setFixedHeight(1);

    m_address->setReadOnly(true);
    m_port->setValidator(new PortValidator(m_port));
    QHBoxLayout* row = Build::row(Build::add<QWidget>(section, {}), {}, 24);
    Build::addField(row, "LAB_WEBSOCKET_IP_ADDRESS", m_address, 1);
    QHBoxLayout* port = Build::row(Build::add<QWidget>(row, {}), {}, 8);
    Build::addField(port, "LAB_WEBSOCKET_PORT", m_port, 1);
    m_portState = Build::add<QLabel>(port, "labelPortEnableStateIcon");
    m_portState->setFixedSize(20, Build::controlHeight);
    port->setAlignment(m_portState, Qt::AlignBottom);
    m_portError = Build::addText(section, "errorLabel", "LAB_WEBSOCKET_PORT_ERROR", "labelPortError");
    Build::keepPlace(m_portError);
}

void WidgetAboutRemoteControlPage::createAuthentication(QVBoxLayout* page)
{
    QVBoxLayout* section = addSection(page, "containerAuth");
    m_requirePassword = Build::addSwitch(section, "checkRequirePassword", "LAB_WS_AUTH");
    m_password->setEchoMode(QLineEdit::Password);
    m_passwordName = Build::addField(section, "LAB_PASSWORD", m_password);
    m_passwordName->setObjectName("labelPassword");

    auto* showQrCode = Build::addButton(section, "btnShowQrCode", "LAB_SHOW_QR_CODE");
    section->setAlignment(showQrCode, Qt::AlignLeft);
    connect(showQrCode, &QPushButton::clicked, this, &WidgetAboutRemoteControlPage::showQrCode);
}

void WidgetAboutRemoteControlPage::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    showSettings();
}

void WidgetAboutRemoteControlPage::showSettings()
{
    showText(m_address, LocalAddress::find());
    showText(m_port, QString::number(settings().getWebSocketPort()));
    showPortState(listensOnStoredPort());
    const bool required = settings().getWebSocketAuthRequired();
    m_requirePassword->setChecked(required);
    showText(m_password, settings().getWebSocketPassword());
    m_password->setEnabled(required);
    m_passwordName->setEnabled(required);
}

void WidgetAboutRemoteControlPage::showPortState(bool listening)
{
    m_portState->setPixmap(Look::icon(listening ? "ic_green_circle" : "ic_red_circle").pixmap(20));
    Texts::bindToolTip(m_portState, listening ? "LAB_WEBSOCKET_ENABLED" : "LAB_WEBSOCKET_PORT_ERROR");
    // This is about the stored port, not about one that is being typed.
    m_portError->setHidden(listensOnStoredPort());
}

// Nothing is stored while the user types.
void WidgetAboutRemoteControlPage::checkPort(const QString& text)
{
    showPortState(portIn(text) == settings().getWebSocketPort() && listensOnStoredPort());
}

// Leaving the field without a change must not disconnect the clients.
void WidgetAboutRemoteControlPage::applyPort()
{
    const int port = portIn(m_port->text());
    const bool isUsed = port == settings().getWebSocketPort() && listensOnStoredPort();
    if (port != 0 && !isUsed) {
        settings().setWebSocketPort(port);
        WebsocketManager::singleton()->setPort(port);
    }
    showText(m_port, QString::number(settings().getWebSocketPort())); // the validator accepts "1,234" too
    showPortState(listensOnStoredPort());
}

void WidgetAboutRemoteControlPage::applyAuthentication()
{
    const bool required = m_requirePassword->isChecked();
    const QString password = m_password->text().trimmed();
    const bool changed = required != settings().getWebSocketAuthRequired() ||
                         (!password.isEmpty() && password != settings().getWebSocketPassword());
    if (changed) {
        settings().setWebSocketAuthRequired(required);
        if (!password.isEmpty()) settings().setWebSocketPassword(password);
        WebsocketManager::ensurePassword();
        WebsocketManager::singleton()->reloadWebSocketAuthFromSettings();
    }
    // An emptied field returns to the stored password.
    showSettings();
}

void WidgetAboutRemoteControlPage::showQrCode()
{
    if (!m_qrCode) m_qrCode = new DialogWebSocketQrCode(this);
    m_qrCode->setConnectionInfo(m_address->text(), settings().getWebSocketPort(),
                                settings().getWebSocketAuthRequired(), settings().getWebSocketPassword());
    m_qrCode->open();
}
