#include "Doldraven/Manager/Graph/ScreenShares.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Desktop.h"
#include <QDateTime>
#include <QFileInfo>
#include <QTimer>
#include <QUuid>

using namespace std::chrono_literals;
using vc::screen::Portal;
using vc::screen::ShareError;
using Kind = vc::screen::Share::Kind;

namespace {

// From the end of the sharing to that of the X server when the user logs out.
constexpr auto desktopEnd = 2s;

// What a token restores must still exist, or the desktop asks the user at the program's start. Windows are
// closed all the time, so they only return after a restart.
constexpr qint64 restartSeconds = 300;
constexpr auto windowsSeenInterval = 30s;

constexpr char idKey[] = "ShareId"; // of a source

// Differs from log-in to log-in. Windows do not survive that.
QString desktopSession()
{
    const QString socket = qEnvironmentVariable("WAYLAND_DISPLAY", "wayland-0");
    const QFileInfo info(QDir(qEnvironmentVariable("XDG_RUNTIME_DIR")), socket);
    return info.exists() ? QString::number(info.lastModified().toMSecsSinceEpoch()) : QString();
}

QStringList connectedMonitors()
{
    QStringList monitors;
    for (const std::string& monitor : vc::screen::compositorMonitors())
        monitors << QString::fromStdString(monitor);
    monitors.sort();
    return monitors;
}

Kind storedKind(const SettingsGroup& share)
{
    return share.get("Kind", int(Kind::Screen)) == int(Kind::Window) ? Kind::Window : Kind::Screen;
}

void collectUsedIds(const SettingsGroup& group, QStringList& ids)
{
    if (const QString id = group.get(idKey, QString()); !id.isEmpty()) ids << id;
    for (const QString& name : group.children()) collectUsedIds(group.child(name), ids);
}

} // namespace

ScreenShares* ScreenShares::singleton()
{
    static ScreenShares* const shares = new ScreenShares;
    return shares;
}

ScreenShares::ScreenShares()
{
    m_windowsSeen.callOnTimeout(this, [this] {
        for (const auto& [id, known] : m_shares.asKeyValueRange())
            if (const Share share = known.lock(); share && share->kind() == Kind::Window) saveTime(id);
    });
    m_windowsSeen.start(windowsSeenInterval);

    // Of sources that were deleted.
    const QStringList stored = m_settings.children();
    QStringList used;
    if (!stored.isEmpty()) collectUsedIds(SettingsGroup("Profile"), used);
    for (const QString& id : stored)
        if (!used.contains(id)) m_settings.child(id).clear();
}

ScreenShares::Request ScreenShares::choose(Kind kind, WId window, QObject* context, const Answer& answer)
{
    return request({.kind = kind, .parent = "x11:" + QString::number(window, 16).toStdString()},
                   QUuid::createUuid().toString(QUuid::WithoutBraces), context, answer);
}

// The callbacks come from other threads.
ScreenShares::Request ScreenShares::request(vc::screen::ShareRequest::Options options, const QString& id,
                                            QObject* context, const Answer& answer)
{
    options.ended = [this, id] { postEnd(id); };
    return std::make_unique<vc::screen::ShareRequest>(
        std::move(options), [=, this](const Share& share, ShareError error) {
            const auto tell = [=, this] {
                if (share) m_shares[id] = share;
                answer(share, error);
            };
            QMetaObject::invokeMethod(context, tell, Qt::QueuedConnection);
        });
}

ScreenShares::Share ScreenShares::find(const std::function<bool(const vc::screen::Share&)>& matches) const
{
    for (const auto& known : m_shares)
        if (Share share = known.lock(); share && matches(*share)) return share;
    return nullptr;
}

ScreenShares::Share ScreenShares::find(const CaptureTargets::Screen& screen) const
{
    return find([&](const vc::screen::Share& share) {
        return share.kind() == Kind::Screen && share.monitor() == screen.mIndex;
    });
}

ScreenShares::Share ScreenShares::find(const CaptureTargets::Window& window) const
{
    return find([&](const vc::screen::Share& share) {
        return share.kind() == Kind::Window && share.window() == window.mHandle;
    });
}

CaptureTargets::Screen ScreenShares::screenOf(const Share& share)
{
    if (share && share->kind() == Kind::Screen)
        for (const CaptureTargets::Screen& screen : CaptureTargets::listScreens().screens)
            if (screen.mIndex == share->monitor()) return screen;
    return {};
}

CaptureTargets::Window ScreenShares::windowOf(const Share& share)
{
    if (share && share->kind() == Kind::Window)
        for (const CaptureTargets::Window& window : CaptureTargets::list().windows.open)
            if (window.mHandle == share->window()) return window;
    return {};
}

QString ScreenShares::idOf(const DeviceSettingController& source)
{
    return source.ownGroup().get(idKey, QString());
}

void ScreenShares::store(const Share& share, const DeviceSettingController& source)
{
    for (const auto& [id, known] : m_shares.asKeyValueRange()) {
        if (known.lock() != share || share->ended()) continue;
        save(id, *share);
        source.ownGroup().set(idKey, id);
        return;
    }
}

void ScreenShares::save(const QString& id, const vc::screen::Share& share) const
{
    const SettingsGroup stored = m_settings.child(id);
    stored.set("Kind", int(share.kind()));
    stored.set("Desktop", share.kind() == Kind::Window ? desktopSession() : QString());
    stored.setSecret("Token", QString::fromStdString(share.token()));
    saveTime(id);
    Background::threads().start([stored] { stored.set("Monitors", connectedMonitors()); });
}

void ScreenShares::saveTime(const QString& id) const
{
    m_settings.child(id).set("Seen", QDateTime::currentSecsSinceEpoch());
}

ScreenShares::Share ScreenShares::get(const QString& id)
{
    if (id.isEmpty() || isRestoring(id)) return nullptr;
    if (Share share = m_shares.value(id).lock()) {
        if (!share->ended()) return share;
        postEnd(id); // it would not report that itself if it were released now
        return nullptr;
    }
    if (!canRestore(id)) return nullptr;
    m_queue << id;
    restoreNext();
    return nullptr;
}

bool ScreenShares::canRestore(const QString& id) const
{
    const SettingsGroup stored = m_settings.child(id);
    const QString desktop = stored.get("Desktop", QString());
    const qint64 away = QDateTime::currentSecsSinceEpoch() - stored.get("Seen", qint64(0));
    if (storedKind(stored) == Kind::Window &&
        (desktop.isEmpty() || desktop != desktopSession() || away > restartSeconds))
        stored.clear();
    return m_attemptsLeft > 0 && stored.contains("Token");
}

void ScreenShares::restoreNext()
{
    if (m_isBusy || m_queue.isEmpty()) return;
    m_isBusy = true;
    restoreFirst();
}

void ScreenShares::restoreFirst()
{
    // The session bus and the compositor may take a while.
    const auto ask = [] { return std::pair(vc::screen::portal(), connectedMonitors()); };
    Background::later(ask, this, [this](const std::pair<Portal, QStringList>& desktop) {
        const auto& [portal, monitors] = desktop;
        // After a log-in, the desktop may still have to start it.
        if (portal != Portal::Available && m_attemptsLeft-- > 0)
            return QTimer::singleShot(1s, this, &ScreenShares::restoreFirst);
        const QString id = m_queue.first();
        const SettingsGroup stored = m_settings.child(id);
        // The screen may be one that is unplugged, or has another connector now.
        const bool isThere = std::ranges::includes(monitors, stored.get("Monitors", QStringList()));
        if (portal != Portal::Available || !isThere) return finishRestore(nullptr);
        const Kind kind = storedKind(stored);
        const std::string token = stored.getSecret("Token").toStdString();
        stored.clear(); // it works only once
        if (token.empty()) return finishRestore(nullptr);
        m_restoring = request({.kind = kind, .token = token, .restoreOnly = true}, id, this,
                              [this](const Share& share, ShareError) { finishRestore(share); });
    });
}

void ScreenShares::finishRestore(const Share& share)
{
    m_restoring.reset();
    m_isBusy = false;
    const QString id = m_queue.first();
    if (share) {
        m_queue.removeFirst();
        save(id, *share);
    }
    emit changed(id);                  // the sources take the share
    if (!share) m_queue.removeFirst(); // not before, or they would have it restored again
    if (!share && !m_settings.child(id).contains("Token")) {
        UI_LOG(Warning) << "The desktop did not restore a shared screen or window";
        emit lost();
    }
    restoreNext();
}

void ScreenShares::postEnd(const QString& id)
{
    const auto end = [=, this] { onEnded(id); };
    QMetaObject::invokeMethod(this, end, Qt::QueuedConnection);
}

void ScreenShares::onEnded(const QString& id)
{
    if (!m_shares.remove(id)) return;
    UI_LOG(Info) << "The sharing of a screen or window has ended";
    const SettingsGroup stored = m_settings.child(id);
    if (storedKind(stored) == Kind::Screen)
        m_ended << Ended{id, stored.getSecret("Token"), std::chrono::steady_clock::now()};
    stored.clear();
    emit changed(id);
    emit lost();
}

void ScreenShares::onDesktopLost() const
{
    for (const Ended& share : m_ended)
        if (std::chrono::steady_clock::now() - share.time < desktopEnd)
            m_settings.child(share.id).setSecret("Token", share.token);
}
