// One server in the stream manager. Its buttons are shown while the mouse is over the row.
#pragma once
#include <QRadioButton>

class WidgetStreamListItem : public QRadioButton {
    Q_OBJECT
public:
    WidgetStreamListItem(const QString& id, const QString& channel);

    const QString& id() const { return m_strId; }

signals:
    void onDeleteClick(const QString& strId);
    void onEditClick(const QString& strId);

protected:
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    const QString m_strId;
    QWidget* m_buttons;
};
