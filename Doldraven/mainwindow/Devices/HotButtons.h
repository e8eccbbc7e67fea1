// Acts on the hot button of the maker's recorders: a short press starts or stops recording or streaming, and
// a long press asks the window to close.
#pragma once
#include <QObject>

class OnAir;

class HotButtons : public QObject {
    Q_OBJECT

public:
    explicit HotButtons(OnAir& onAir);

signals:
    void closeRequested();

private:
    void receiveShortClick(const QString& deviceId, int type);
    static bool stopCardRecording();

    OnAir& m_onAir;
};
