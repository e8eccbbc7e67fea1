// Shows a text as a QR code: black on white, with a quiet zone of at least two modules. All modules have the
// same whole number of pixels, since uneven ones scan badly. The owner gives it a size.
#pragma once
#include "platform/api.h"
#include <QImage>
#include <QLabel>

class VC_API QrCodeLabel : public QLabel {
public:
    using QLabel::QLabel;

    // An empty text removes the code. Returns false, and keeps the previous code, if the text is too long.
    bool setPayload(const QString& payload);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QImage m_modules; // one pixel each
};
