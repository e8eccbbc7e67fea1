#include "Doldraven/UiController/Settings/Remote/DialogWebSocketQrCode.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/QrCodeLabel.h"
#include <QPushButton>

DialogWebSocketQrCode::DialogWebSocketQrCode(QWidget* parent) : FramelessDialog(parent)
{
    setObjectName("DialogWebSocketQrCode");
    setTitleId("LAB_CONNECTION_QR_CODE");
    setFixedSize(320, 400);

    QVBoxLayout* column = Build::column(body(), {24, 24, 24, 0});
    m_code = Build::add<QrCodeLabel>(column, "labelQrCode", "fieldName");
    m_code->setFixedSize(224, 224);
    m_code->setAlignment(Qt::AlignCenter);
    m_code->setWordWrap(true);
    column->setAlignment(m_code, Qt::AlignCenter);
    connect(addButton("btnClose", "LAB_CLOSE"), &QPushButton::clicked, this, &QDialog::accept);
    setFocus(); // not the button, which would show the line of the keyboard's focus
}

QString DialogWebSocketQrCode::connectionText(const QString& address, int port, bool authRequired,
                                              const QString& password)
{
    const QString text = QStringLiteral("vcws://%1:%2").arg(address).arg(port);
    if (!authRequired || password.isEmpty()) return text;
    return text + '/' + QString::fromLatin1(QUrl::toPercentEncoding(password));
}

void DialogWebSocketQrCode::setConnectionInfo(const QString& address, int port, bool authRequired,
                                              const QString& password)
{
    if (m_code->setPayload(connectionText(address, port, authRequired, password))) return;
    m_code->setPayload({}); // no code is better than an old one
    m_code->setText(uiText("LAB_QR_CODE_TOO_LONG"));
}
