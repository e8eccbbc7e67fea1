// Tells the user about a new version of Vireocast. It runs the update tool, by itself or when the user asks
// for it, shows a notification if the user prefers that, and insists on a mandatory update. Nothing appears
// by itself while anything records or streams.
#pragma once
#include <QObject>
#include <chrono>
#include <functional>
#include <memory>

class DialogMessageControl;
class MessageDialog;
class QWidget;

class Updates : public QObject {
    Q_OBJECT
public:
    Updates(QWidget& window, const DialogMessageControl& balloons);

signals:
    // The user may still decline to end what runs.
    void closeRequested();

private:
    void whenOffAir(std::chrono::milliseconds pause, std::function<void()> action);
    void offerUpdate();
    void openUpdateTool();
    void showForceUpdateBox();
    // For a user who asked for it: says why if there is nothing to install.
    void updateNow();
    MessageDialog* explain(const char* reason);

    QWidget& m_window;
    std::unique_ptr<QObject> m_request; // the user's last
};
