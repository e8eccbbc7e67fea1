// Shows a QR code that tells a remote-control client the address, port and password of this computer.
#pragma once
#include "ui/FramelessDialog.h"

class QrCodeLabel;

class DialogWebSocketQrCode : public FramelessDialog {
    Q_OBJECT
public:
    explicit DialogWebSocketQrCode(QWidget* parent = nullptr);

    // "vcws://192.168.1.20:43668/password", without the last part when none is needed.
    static QString connectionText(const QString& address, int port, bool authRequired,
                                  const QString& password);
    void setConnectionInfo(const QString& address, int port, bool authRequired, const QString& password);

private:
    QrCodeLabel* m_code;
};
