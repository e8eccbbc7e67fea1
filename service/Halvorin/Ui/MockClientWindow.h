// A developer's stand-in for the phone: it connects to a server, sends ready-made or typed actions and shows
// the traffic. It sends no password, so the server's "password_enabled" must be off.
#pragma once
#include "service/Halvorin/Ui/CompanionDialog.h"
#include <QJsonDocument>
#include <QJsonObject>
#include <QWebSocket>

class QCheckBox;
class QTabWidget;

class MockClientWindow : public CompanionDialog {
    Q_OBJECT
public:
    MockClientWindow();
    ~MockClientWindow() override;

private:
    void buildTabs(QTabWidget* tabs);
    void setupTestButtons(QBoxLayout* page);
    void setUiConnected(bool connected);

    void onConnectClicked();
    void onSendClicked();
    void onTextMessageReceived(const QString& text);
    void identify(const QString& sessionKey);
    void sendAction(const QJsonObject& action);
    void updateJsonInspector();
    void appendLog(const QString& message, const char* level = "INFO");

    QWebSocket m_socket;
    QJsonDocument m_lastPacket; // shortened; null if the last text was not JSON
    QLineEdit* m_url;
    QLineEdit* m_deviceName;
    QPushButton* m_connect;
    QCheckBox* m_beautify;
    QPlainTextEdit* m_inspector;
    QPlainTextEdit* m_log;
    QPlainTextEdit* m_manual;
    QWidgetList m_actionControls;
};
