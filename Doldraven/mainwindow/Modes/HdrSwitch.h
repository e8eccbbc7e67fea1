// Turns HDR recording mode on and off. Either rebuilds all graphs, so it asks first when that would end a
// device's recording or take the picture from the virtual camera. The mode is off at every start.
#pragma once
#include <QObject>
#include <functional>

class QAction;
class QCheckBox;

class HdrSwitch : public QObject {
    Q_OBJECT
public:
    // Ends all outputs, loads the scenes again and then calls its argument.
    using Reload = std::function<void(std::function<void()>)>;

    // The check box and the menu entry do the same.
    HdrSwitch(QCheckBox& box, QAction& entry, Reload reload);

    // False while the scenes load and while the program is recorded or streamed. The switch also stays
    // locked until the encoder probe has found an HDR encoder.
    void setAvailable(bool available);

private:
    void request(bool on);
    void switchTo(bool on);
    void showState();

    QCheckBox& m_box;
    QAction& m_entry;
    const Reload m_reload;
    bool m_available = false;
};
