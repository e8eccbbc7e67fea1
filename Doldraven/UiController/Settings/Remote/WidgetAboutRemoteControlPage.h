// The remote-control page of the settings dialog shows where clients reach this computer, and lets the user
// change the port and the password. Every change is stored and applied at once; the page keeps no copy.
#pragma once
#include <QWidget>

class DialogWebSocketQrCode;
class QCheckBox;
class QLabel;
class QLineEdit;
class QVBoxLayout;

class WidgetAboutRemoteControlPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAboutRemoteControlPage(QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void createConnectionInfo(QVBoxLayout* page);
    void createAuthentication(QVBoxLayout* page);
    void showSettings();
    void showPortState(bool listening);
    void checkPort(const QString& text);
    void applyPort();
    void applyAuthentication();
    void showQrCode();

    QLineEdit* m_address;
    QLineEdit* m_port;
    QLabel* m_portState;
    QLabel* m_portError;
    QCheckBox* m_requirePassword;
    QLabel* m_passwordName;
    QLineEdit* m_password;
    DialogWebSocketQrCode* m_qrCode = nullptr;
};
