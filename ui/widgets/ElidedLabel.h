// One line of plain text that ends in an ellipsis where it does not fit; the tool tip then has all of it.
// Details, if there are any, are always in the tool tip.
#pragma once
#include "platform/api.h"
#include <QLabel>

class VC_API ElidedLabel : public QLabel {
public:
    ElidedLabel(const QString& objectName, const QString& cssClass, QWidget* parent = nullptr);
    void setFullText(const QString& text, const QString& details = {});
    QString fullText() const { return m_fullText; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void fit();

    QString m_fullText;
    QString m_details;
};
