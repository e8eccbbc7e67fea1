// Leads the user through the service's own update, from the check to the running installer. One check or
// dialog at a time.
#pragma once
#include "service/Halvorin/Update/SoftwareInfoApi.h"
#include <functional>

class QWidget;

class UpdateFlow : public QObject {
    Q_OBJECT
public:
    // Dialogs open over the window that `parentWindow` returns, which may be null.
    explicit UpdateFlow(std::function<QWidget*()> parentWindow);

    // Opens no dialog, whatever the outcome.
    void checkSilently();
    // Shows the outcome, including a failure, and offers a newer version.
    void checkForUser();

signals:
    void checked(bool updateAvailable);
    void installerStarted();

private:
    enum class State { Idle, CheckingSilently, CheckingForUser, ShowingDialog };

    void handleUpdateCheckResult(bool haveLatest, const QStringList& info);
    void handleFailure(const QString& reason);
    void finishCheck(const std::function<void()>& showOutcome);
    void offer(const QStringList& info);

    const std::function<QWidget*()> m_parentWindow;
    SoftwareInfoApi m_api;
    State m_state = State::Idle;
};
