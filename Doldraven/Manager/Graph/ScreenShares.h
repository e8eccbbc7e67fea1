// The screens and windows that the user shares on a Wayland desktop. There a program receives only what the
// user picks in the desktop's own chooser.
//
// Sources hold their share and store its id; several sources may have the same one. What restores a share at
// the next start is stored once for each id, encrypted. It is forgotten as soon as the sharing ends or cannot
// be restored, so the program never shares again by itself and the user has to choose anew.
//
// One per process, for the GUI thread. On an X11 desktop it does nothing.
#pragma once
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "platform/screen/portal.h"
#include "ui/SettingsGroup.h"
#include <QObject>
#include <QTimer>

class DeviceSettingController;

class ScreenShares : public QObject {
    Q_OBJECT

public:
    using Share = std::shared_ptr<vc::screen::Share>;
    using Request = std::unique_ptr<vc::screen::ShareRequest>;
    using Answer = std::function<void(const Share&, vc::screen::ShareError)>;

    static ScreenShares* singleton();

    // Opens the desktop's chooser above `window`; deleting the result closes it. `answer` is called on the
    // GUI thread while `context` exists, which must outlive the request.
    Request choose(vc::screen::Share::Kind kind, WId window, QObject* context, const Answer& answer);

    // The share that is listed as this screen or window; null for any other.
    Share find(const CaptureTargets::Screen& screen) const;
    Share find(const CaptureTargets::Window& window) const;
    // The opposite; the defaults when the share is null or has ended.
    static CaptureTargets::Screen screenOf(const Share& share);
    static CaptureTargets::Window windowOf(const Share& share);

    // The id of the share that a stored source has, or had.
    static QString idOf(const DeviceSettingController& source);
    // Stores that id with the source, and what restores the share at the next start.
    void store(const Share& share, const DeviceSettingController& source);
    // Null when it has ended. A share of an earlier run is restored; changed() follows.
    Share get(const QString& id);
    bool isRestoring(const QString& id) const { return m_queue.contains(id); }

    // For the exit after the X server has gone: the end of the desktop session ends all sharing too, but not
    // by the user's wish.
    void onDesktopLost() const;

signals:
    void changed(const QString& id); // it was restored, or is gone
    void lost();                     // the user has to choose again

private:
    ScreenShares();
    Share find(const std::function<bool(const vc::screen::Share&)>& matches) const;
    Request request(vc::screen::ShareRequest::Options options, const QString& id, QObject* context,
                    const Answer& answer);
    void save(const QString& id, const vc::screen::Share& share) const;
    void saveTime(const QString& id) const;
    bool canRestore(const QString& id) const;
    void restoreNext();
    void restoreFirst();
    void finishRestore(const Share& share);
    void postEnd(const QString& id);
    void onEnded(const QString& id);

    struct Ended {
        QString id, token;
        std::chrono::steady_clock::time_point time;
    };

    const SettingsGroup m_settings{"Shares"};
    QMap<QString, std::weak_ptr<vc::screen::Share>> m_shares;
    QStringList m_queue; // to restore; the first is being restored
    bool m_isBusy = false;
    int m_attemptsLeft = 10; // to find the portal
    Request m_restoring;
    QList<Ended> m_ended;
    QTimer m_windowsSeen;
};
