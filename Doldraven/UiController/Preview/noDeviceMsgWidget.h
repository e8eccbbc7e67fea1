// The message that takes the place of the preview while there is no video to show.
#pragma once
#include <QWidget>

class QLabel;

class noDeviceMsgWidget : public QWidget {
    Q_OBJECT
public:
    explicit noDeviceMsgWidget(QWidget* parent = nullptr);

    // True, the initial state, says that devices are being detected; false says that none was found.
    void setDetecting(bool detecting);

private:
    QLabel* m_message;
};
