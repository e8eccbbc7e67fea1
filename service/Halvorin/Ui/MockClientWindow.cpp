#include "service/Halvorin/Ui/MockClientWindow.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "ui/Endpoints.h"
#include <QCheckBox>
#include <QDateTime>
#include <QJsonArray>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QTabWidget>
#include <QUuid>

namespace {

struct TestCase {
    const char* label;
    const char* category;
    const char* type;
    QJsonObject payload;
};

std::vector<TestCase> testCases()
{
    const QString device = "MTUwMDctMjk5NTItMDAwMDAwMDAwMDAwMQ==";
    const QJsonObject id{{"id", device}}, params{{"deviceId", device}};
    const auto mode = [&](int value) { return QJsonObject{{"id", device}, {"mode", value}}; };
    return {
        {"Open Google (SYSTEM)", "SYSTEM", "OPEN_URL", {{"url", Endpoints::value("Companion/TestPage")}}},
        {"Get Application List", "SYSTEM", "GET_APP_LIST"},
        {"Launch Dummy App", "SYSTEM", "LAUNCH_APP", {{"appId", "dummy"}}},
        {"Send Win+D Hotkey", "SYSTEM", "SEND_HOTKEY", {{"win", true}, {"key", "D"}}},
        {"Get Recent Logs", "SYSTEM", "GET_SERVICE_LOGS", {{"maxKb", 100}}},
        {"(TK690) Get Device List", "DEVICE", "GET_DEVICE_LIST"},
        {"(TK690) Get Device Info", "DEVICE", "GET_DEVICE_INFO", id},
        {"(TK690) Get Source Mode", "DEVICE", "GET_DEVICE_SOURCE_MODE", id},
        {"(TK690) Set Source Mode", "DEVICE", "SET_DEVICE_SOURCE_MODE", mode(2)},
        {"(TK690) Get HDCP Mode", "DEVICE", "GET_DEVICE_HDCP_MODE", id},
        {"(TK690) Set HDCP Mode", "DEVICE", "SET_DEVICE_HDCP_MODE", mode(1)},
        {"(TK690) Get EDID Splitter Mode", "DEVICE", "GET_DEVICE_EDID_SPLITTER_MODE", id},
        {"(TK690) Set EDID Splitter Mode", "DEVICE", "SET_DEVICE_EDID_SPLITTER_MODE", mode(1)},
        {"(TK690) Get Occupy App", "DEVICE", "GET_OCCUPY_APP"},
        {"(TK690) Subscribe TK Status",
         "DEVICE",
         "SUBSCRIBE",
         {{"topic", "tk_status"}, {"frequency", "BALANCED"}, {"params", params}}},
        {"(TK690) Unsubscribe TK Status",
         "DEVICE",
         "UNSUBSCRIBE",
         {{"topic", "tk_status"}, {"params", params}}},
        {"Subscribe System CPU", "SYSTEM", "SUBSCRIBE", {{"topic", "cpu_usage"}, {"frequency", "BALANCED"}}},
        {"Unsubscribe System CPU", "SYSTEM", "UNSUBSCRIBE", {{"topic", "cpu_usage"}}},
        {"Trigger Unknown Command", "SYSTEM", "UNKNOWN_CMD"},
    };
}

QJsonValue shortenLongStrings(const QJsonValue& value)
{
    const auto shortenAll = [](auto container) {
        for (QJsonValueRef element : container) element = shortenLongStrings(element);
        return container;
    };
    if (value.isObject()) return shortenAll(value.toObject());
    if (value.isArray()) return shortenAll(value.toArray());
    const QString text = value.toString();
    return text.size() > 128 ? text.left(16) + QString("...(TL;DR. %1)").arg(text.size()) : value;
}

QString compact(const QJsonValue& object)
{
    return QJsonDocument(object.toObject()).toJson(QJsonDocument::Compact);
}

QString describeEvent(const QJsonObject& event)
{
    const QString type = event["eventType"].toString();
    const QJsonValue data = event["eventData"];
    if (type == "SUBSCRIBED_DATA_UPDATE")
        return "[EVENT] " + event["topic"].toString() + " -> " + compact(shortenLongStrings(event["data"]));
    if (type == "APP_LIST_CHANGED")
        return QString("Event: APP_LIST_CHANGED. Total apps: %1").arg(data["apps"].toArray().size());
    if (type == "QVX_DEVICE_ATTACHED") return "Event: QVX_DEVICE_ATTACHED. Attached: " + compact(data);
    if (type == "QVX_DEVICE_DETACHED") return "Event: QVX_DEVICE_DETACHED. Detached: " + compact(data);
    return "[EVENT] " + type;
}

} // namespace

MockClientWindow::MockClientWindow()
{
    setTitle("Mock Client - Debug Tool");
    makeResizable({640, 600});
    makeStandalone();
    QVBoxLayout* column = bodyColumn();
    QHBoxLayout* row = addRow(column);
    addCaption(row, "label", "Server URL:")->setFixedWidth(96);
    m_url = addField(row, "editUrl", "ws://127.0.0.1:" + ConfigRepository::instance().getServerPort());
    m_connect = addPushButton(row, "btnConnect", {});
    m_connect->setFixedWidth(110);
    row = addRow(column);
    addCaption(row, "label_2", "Device Name:")->setFixedWidth(96);
    m_deviceName = addField(row, "editDeviceName", "Mock-Simulator-01");
    buildTabs(Build::add<QTabWidget>(column, "tabWidget", "companionTabs"));
    setUiConnected(false);
    setFocus();

    connect(m_connect, &QPushButton::clicked, this, &MockClientWindow::onConnectClicked);
    connect(&m_socket, &QWebSocket::textMessageReceived, this, &MockClientWindow::onTextMessageReceived);
    connect(&m_socket, &QWebSocket::connected, this, [this] {
        appendLog("WebSocket connected.");
        setUiConnected(true);
    });
    connect(&m_socket, &QWebSocket::disconnected, this, [this] {
        appendLog("WebSocket disconnected.");
        setUiConnected(false);
    });
    connect(&m_socket, qOverload<QAbstractSocket::SocketError>(&QWebSocket::error), this, [this] {
        appendLog("Error: " + m_socket.errorString(), "ERROR");
        setUiConnected(false);
    });
}

MockClientWindow::~MockClientWindow()
{
    m_socket.disconnect(this);
    m_socket.close();
}

void MockClientWindow::buildTabs(QTabWidget* tabs)
{
    const auto addPage = [&](const QString& name, const QString& title) {
        auto* page = new QWidget;
        page->setObjectName(name);
        tabs->addTab(page, title);
        return Build::column(page, {0, 12, 0, 0}, 8);
    };
    setupTestButtons(addPage("tabQuickTest", "Quick Test"));

    QVBoxLayout* page = addPage("tabJson", "JSON Inspector");
    m_beautify = Build::add<QCheckBox>(page, "cbBeautify", "companionCheck");
    m_beautify->setText("Beautify JSON Output");
    m_beautify->setChecked(true);
    connect(m_beautify, &QCheckBox::toggled, this, &MockClientWindow::updateJsonInspector);
    m_inspector = addCodeView(page, "jsonMonitor");
    m_inspector->setPlaceholderText("Last Received JSON Packet...");

    page = addPage("tabTraffic", "Traffic Log");
    m_log = addCodeView(page, "logOutput");
    QHBoxLayout* row = addRow(page);
    row->addStretch();
    connect(addPushButton(row, "btnClear", "Clear Log"), &QPushButton::clicked, m_log,
            &QPlainTextEdit::clear);

    page = addPage("tabManual", "Manual Send");
    addCaption(page, "label_manual", "Manual JSON Input:");
    m_manual = Build::add<QPlainTextEdit>(page, "manualEdit", "companionCode");
    m_manual->setPlaceholderText("Enter Manual Action JSON here...");
    QPushButton* send = addPushButton(page, "btnSendManual", "Send Manual Action");
    send->setMinimumHeight(40);
    connect(send, &QPushButton::clicked, this, &MockClientWindow::onSendClicked);
    m_actionControls << m_manual << send;
}

void MockClientWindow::setupTestButtons(QBoxLayout* page)
{
    constexpr int columns = 3;
    auto* area = Build::add<QScrollArea>(page, "scrollArea");
    auto* contents = new QWidget;
    contents->setObjectName("scrollAreaWidgetContents");
    area->setWidget(contents);
    area->setWidgetResizable(true);
    area->viewport()->setAutoFillBackground(false);
    auto* grid = Build::layOut<QGridLayout>(contents, {}, 8);
    grid->setAlignment(Qt::AlignTop);
    for (int index = 0; const TestCase& test : testCases()) {
        auto* button = new QPushButton(test.label);
        button->setProperty("cssClass", "normalBtn");
        button->setMinimumHeight(40);
        button->setAutoDefault(false);
        button->setFocusPolicy(Qt::TabFocus);
        const QJsonObject action{{"category", test.category}, {"type", test.type}, {"payload", test.payload}};
        connect(button, &QPushButton::clicked, this, [this, action] { sendAction(action); });
        grid->addWidget(button, index / columns, index % columns);
        m_actionControls << button;
        ++index;
    }
}

void MockClientWindow::setUiConnected(bool connected)
{
    for (QWidget* control : m_actionControls) control->setEnabled(connected);
    m_url->setEnabled(!connected);
    m_deviceName->setEnabled(!connected);
    m_connect->setText(connected ? "Disconnect" : "Connect");
}

void MockClientWindow::onConnectClicked()
{
    if (m_socket.state() != QAbstractSocket::UnconnectedState) return m_socket.close();
    appendLog("Connecting to " + m_url->text());
    m_socket.open(QUrl(m_url->text()));
}

void MockClientWindow::onSendClicked()
{
    const QString text = m_manual->toPlainText().trimmed();
    if (text.isEmpty()) return;
    if (!QJsonDocument::fromJson(text.toUtf8()).isObject())
        return appendLog("Manual Send Failed: Invalid JSON format", "ERROR");
    m_socket.sendTextMessage(text);
    appendLog("SENT MANUAL: " + text);
}

void MockClientWindow::sendAction(const QJsonObject& action)
{
    m_socket.sendTextMessage(compact(action));
    appendLog("SENT ACTION: " + action["category"].toString() + " | " + action["type"].toString());
    m_manual->setPlainText(QJsonDocument(action).toJson());
}

void MockClientWindow::onTextMessageReceived(const QString& text)
{
    const QJsonDocument packet = QJsonDocument::fromJson(text.toUtf8());
    m_lastPacket = packet;
    if (packet.isNull()) return m_inspector->setPlainText("Invalid JSON received:\n" + text);
    m_lastPacket = packet.isObject() ? QJsonDocument(shortenLongStrings(packet.object()).toObject())
                                     : QJsonDocument(shortenLongStrings(packet.array()).toArray());
    updateJsonInspector();
    if (!packet.isObject()) return;

    const QString type = packet["type"].toString();
    const QJsonObject payload = packet["payload"].toObject();
    if (type == "HELLO")
        identify(payload["sessionKey"].toString());
    else if (type == "IDENTIFIED" && payload["status"] == "ok")
        appendLog("Handshake Step 3: IDENTIFIED! Ready for commands.", "SUCCESS");
    else if (type == "IDENTIFIED")
        appendLog("Handshake Step 3: " + payload["message"].toString(), "ERROR");
    else if (type == "EVENT")
        appendLog(describeEvent(payload), "EVENT");
    else
        appendLog("RECV: " + type);
}

void MockClientWindow::identify(const QString& sessionKey)
{
    appendLog("Handshake Step 1: HELLO received. SessionKey: " + sessionKey);
    const QJsonObject payload{
        {"deviceName", m_deviceName->text()},
        {"deviceId", "MOCK-UUID-" + QUuid::createUuid().toString(QUuid::Id128).left(8)}};
    m_socket.sendTextMessage(compact(QJsonObject{
        {"type", "IDENTIFY"}, {"payload", payload}, {"timestamp", QDateTime::currentSecsSinceEpoch()}}));
    appendLog("Handshake Step 2: IDENTIFY sent.");
}

void MockClientWindow::updateJsonInspector()
{
    if (m_lastPacket.isNull()) return;
    m_inspector->setPlainText(
        m_lastPacket.toJson(m_beautify->isChecked() ? QJsonDocument::Indented : QJsonDocument::Compact));
}

void MockClientWindow::appendLog(const QString& message, const char* level)
{
    m_log->appendPlainText(
        QString("[%1] %2: %3").arg(QTime::currentTime().toString("hh:mm:ss.zzz"), level, message));
}
