// A small pop-up with a title and a longer explanation, as high as its texts need.
#pragma once
#include <QDialog>

class QLabel;

class DialogInfo : public QDialog {
    Q_OBJECT

public:
    explicit DialogInfo(QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    QLabel *m_title, *m_detail;
};
