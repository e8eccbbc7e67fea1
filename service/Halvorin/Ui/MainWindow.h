// The status window: the server's state and port, the pairing code and the connected phones.
// It only shows what the tray manager gives it. Closing hides it.
#pragma once
#include "service/Halvorin/Ui/CompanionDialog.h"
#include <QElapsedTimer>

class QCheckBox;
class QListWidget;
class QMenu;
class QrCodeLabel;

class MainWindow : public CompanionDialog {
    Q_OBJECT
public:
    MainWindow();

    // Running also clears the error message.
    void setServerStatus(bool running, quint16 port);
    // An empty message changes nothing.
    void setErrorMessage(const QString& message);
    void setIpAddresses(const QStringList& addresses);
    void setClients(QStringList labels);
    // An empty text removes the code.
    void setQrPayload(const QString& payload);
    // Offers a menu in the title bar, for desktops without a tray. Null removes it.
    void setMenu(QMenu* menu);

signals:
    void serverPortChanged(quint16 port);
    void showDevLogRequested();

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void buildTitleBar();
    void buildServerRows(QBoxLayout* column);
    void buildPasswordRow(QBoxLayout* column);
    void buildPairing(QBoxLayout* column);
    void buildClients(QBoxLayout* column);
    QHBoxLayout* addCaptionedRow(QBoxLayout* column, const QString& name, const QString& caption);

    void updateApplyButton();
    void apply();
    void onVersionPressed();

    QPushButton* m_menuButton;
    QMenu* m_menu = nullptr;
    QLabel* m_status;
    QLabel* m_error;
    QLabel* m_addresses;
    QLineEdit* m_portField;
    QPushButton* m_apply;
    QCheckBox* m_passwordEnabled;
    QLineEdit* m_password;
    QrCodeLabel* m_qrCode;
    QListWidget* m_clients;

    QString m_port; // as last reported
    bool m_running = false;
    int m_clickCount = 0;
    QElapsedTimer m_lastClick;
};
