#include "Doldraven/Manager/Graph/ScreenShares.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Desktop.h"
#include <QDateTime>
#include <QFileInfo>
#include <QUuid>
#include <QtConcurrent>

using namespace std::chrono_literals;
using vc::screen::Portal;
using vc::screen::ShareError;
using Kind = vc::screen::Share::Kind;

namespace {

// The desktop restores a share in a tenth of a second. If it takes longer, it asks the user instead, because the
// screen or window is gone; that question is withdrawn.
constexpr auto restoreLimit = 2s;
// From the end of the sharing to that of the X server when the user logs out.
constexpr auto desktopEnd = 2s;

// Differs from log-in to log-in. Windows do not survive that.
QString desktopSession()
{
    const QString socket = qEnvironmentVariable("WAYLAND_DISPLAY", "wayland-0");
    const QFileInfo info(QDir(qEnvironmentVariable("XDG_RUNTIME_DIR")), socket);
    return info.exists() ? QString::number(info.lastModified().toMSecsSinceEpoch()) : QString();
}

Kind storedKind(const SettingsGroup& share)
{
    return share.get("Kind", int(Kind::Screen)) == int(Kind::Window) ? Kind::Window : Kind::Screen;
}

void collectUsedIds(const SettingsGroup& group, QStringList& ids)
{
    if (const QString id = group.get("ShareId", QString()); !id.isEmpty()) ids << id;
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
    m_restoreLimit.setSingleShot(true);
    connect(&m_restoreLimit, &QTimer::timeout, this, [this] { finishRestore(nullptr); });

    // Of sources that were deleted.
    const QStringList stored = m_settings.children();
    QStringList used;
    if (!stored.isEmpty()) collectUsedIds(SettingsGroup("Profile"), used);
    for (const QString& id : stored)
        if (!used.contains(id)) m_settings.child(id).clear();
}

ScreenShares::Request ScreenShares::choose(Kind kind, WId window, QObject* context,
                                           const Answer& answer)
{
    return request({.kind = kind, .parent = "x11:" + QString::number(window, 16).toStdString()},
                   QUuid::createUuid().toString(QUuid::WithoutBraces), context, answer);
}

// The callbacks come from other threads.
ScreenShares::Request ScreenShares::request(vc::screen::ShareRequest::Options options, const QString& id,
                                            QObject* context, const Answer& answer)
{
    options.ended = [this, id] { QMetaObject::invokeMethod(this, [=, this] { onEnded(id); }, Qt::QueuedConnection); };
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
        for (const CaptureTargets::Window& window : CaptureTargets::list().windows)
            if (window.mHandle == share->window()) return window;
    return {};
}

QString ScreenShares::store(const Share& share)
{
    for (const auto& [id, known] : m_shares.asKeyValueRange()) {
        if (known.lock() != share) continue;
        if (!share->ended()) save(id, *share);
        return id;
    }
    return {};
}

void ScreenShares::save(const QString& id, const vc::screen::Share& share) const
{
    const SettingsGroup stored = m_settings.child(id);
    stored.set("Kind", int(share.kind()));
    stored.set("Desktop", share.kind() == Kind::Window ? desktopSession() : QString());
    stored.setSecret("Token", QString::fromStdString(share.token()));
}

ScreenShares::Share ScreenShares::get(const QString& id)
{
    if (id.isEmpty() || isRestoring(id)) return nullptr;
    if (Share share = m_shares.value(id).lock()) {
        if (!share->ended()) return share;
        m_settings.child(id).clear(); // onEnded() is on its way
        return nullptr;
    }
    if (!canRestore(id)) return nullptr;
    m_queue << id;
    if (m_queue.size() == 1) restoreNext();
    return nullptr;
}

bool ScreenShares::canRestore(const QString& id) const
{
    const SettingsGroup stored = m_settings.child(id);
    const QString desktop = stored.get("Desktop", QString());
    if (storedKind(stored) == Kind::Window && (desktop.isEmpty() || desktop != desktopSession()))
        stored.clear();
    return m_canShare && stored.contains("Token");
}

void ScreenShares::restoreNext()
{
    if (m_queue.isEmpty()) return;
    // The first call may wait for the session bus.
    QtConcurrent::run(&vc::screen::portal).then(this, [this](Portal portal) {
        m_canShare = portal == Portal::Available;
        if (!m_canShare) return finishRestore(nullptr);
        const QString id = m_queue.first();
        const SettingsGroup stored = m_settings.child(id);
        const Kind kind = storedKind(stored);
        const std::string token = stored.getSecret("Token").toStdString();
        stored.clear(); // it works only once
        if (token.empty()) return finishRestore(nullptr);
        m_restoreLimit.start(restoreLimit);
        m_restoring = request({.kind = kind, .token = token}, id, this, [this, id](const Share& share, ShareError) {
            if (m_restoring && m_queue.value(0) == id) finishRestore(share);
        });
    });
}

void ScreenShares::finishRestore(const Share& share)
{
    m_restoreLimit.stop();
    m_restoring.reset();
    const QString id = m_queue.takeFirst();
    if (share) save(id, *share);
    emit changed(id); // the sources take the share
    if (!share && !m_settings.child(id).contains("Token")) {
        UI_LOG(Warning) << "The desktop did not restore a shared screen or window";
        emit lost();
    }
    restoreNext();
}

void ScreenShares::onEnded(const QString& id)
{
    UI_LOG(Info) << "The sharing of a screen or window has ended";
    const SettingsGroup stored = m_settings.child(id);
    if (storedKind(stored) == Kind::Screen)
        m_ended << Ended{id, stored.getSecret("Token"), std::chrono::steady_clock::now()};
    stored.clear();
    m_shares.remove(id);
    emit changed(id);
    emit lost();
}

void ScreenShares::onDesktopLost() const
{
    for (const Ended& share : m_ended)
        if (std::chrono::steady_clock::now() - share.time < desktopEnd)
            m_settings.child(share.id).setSecret("Token", share.token);
}
