// One line of plain text that ends in an ellipsis where it does not fit; the tool tip then has all of it.
#pragma once
#include "platform/api.h"
#include <QLabel>

class VC_API ElidedLabel : public QLabel {
public:
    ElidedLabel(const QString& objectName, const QString& cssClass, QWidget* parent = nullptr);
    void setFullText(const QString& text);
    QString fullText() const { return m_fullText; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QString m_fullText;
};
