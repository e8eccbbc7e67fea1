#include "web/admission/PasswordGate.h"
#include "web/admission/Admission.h"
#include <QWebSocket>

using namespace std::chrono_literals;

PasswordGate::PasswordGate()
{
    m_turn.setSingleShot(true);
    m_turn.callOnTimeout([this] { takeTurn(); });
}

void PasswordGate::enter(QWebSocket& peer, Check check)
{
    m_waiting.append({&peer, std::move(check)});
    if (!m_turn.isActive()) takeTurn();
}

void PasswordGate::takeTurn()
{
    m_waiting.removeIf([](const Guess& guess) {
        return !guess.peer || guess.peer->state() != QAbstractSocket::ConnectedState;
    });
    if (m_waiting.isEmpty()) return;
    if (m_sinceWrong.isValid() && m_sinceWrong.hasExpired(std::chrono::milliseconds(1min).count()))
        m_wrong = 0;
    m_turn.start(0); // a peer that enters during a check must not start a second turn
    const int wrongBefore = m_wrong;
    checkNext(true);
    if (!m_waiting.isEmpty()) checkNext(false);
    if (m_wrong > wrongBefore) m_turn.start(pause());
}

void PasswordGate::checkNext(bool newest)
{
    const Guess guess = m_waiting.takeAt(choose(newest));
    m_lastAddress = guess.peer->peerAddress();
    const QString address = Admission::addressOf(*guess.peer);
    if (guess.check()) return;
    ++m_wrong;
    m_sinceWrong.start();
    m_refusals.add("Refused a wrong password from", address);
}

// Prefers another address than last time, so that one computer cannot take all turns.
qsizetype PasswordGate::choose(bool newest) const
{
    QList<qsizetype> others, all;
    for (qsizetype index = 0; index < m_waiting.size(); ++index) {
        all << index;
        if (m_waiting[index].peer->peerAddress() != m_lastAddress) others << index;
    }
    const QList<qsizetype>& choice = others.isEmpty() ? all : others;
    return newest ? choice.last() : choice.first();
}

std::chrono::milliseconds PasswordGate::pause() const
{
    constexpr std::chrono::milliseconds longest(2s);
    constexpr int answeredAtOnce = 5, doublings = 3;
    if (m_wrong < answeredAtOnce) return 0ms;
    return longest / (1 << std::max(0, doublings - (m_wrong - answeredAtOnce)));
}
