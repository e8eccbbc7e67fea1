#include "web/admission/PasswordGate.h"
#include "web/admission/Admission.h"
#include <QWebSocket>

using namespace std::chrono_literals;

// At two checks in a turn, so many turns keep a dozen strangers from ever filling the queue.
static constexpr int turnsUntilAnswer = 7;

PasswordGate::PasswordGate()
{
    m_turn.setSingleShot(true);
    m_turn.callOnTimeout([this] { takeTurn(); });
}

bool PasswordGate::Guess::hasGone() const
{
    return !peer || peer->state() != QAbstractSocket::ConnectedState;
}

void PasswordGate::enter(QWebSocket& peer, std::function<bool()> check, std::function<void()> refuse)
{
    m_waiting.append({&peer, std::move(check), std::move(refuse)});
    if (!m_turn.isActive()) takeTurn();
}

void PasswordGate::takeTurn()
{
    for (QList<Guess>* const guesses : {&m_waiting, &m_wrong})
        guesses->removeIf(std::mem_fn(&Guess::hasGone));
    if (m_waiting.isEmpty() && m_wrong.isEmpty()) return;
    if (m_sinceWrong.isValid() && m_sinceWrong.hasExpired(std::chrono::milliseconds(1min).count()))
        m_wrongCount = 0;
    m_turn.start(0); // a peer that enters during a check must not start a second turn
    const int countBefore = m_wrongCount;
    for (const bool newest : {true, false})
        if (!m_waiting.isEmpty()) checkNext(newest);
    answerWrong();
    if (m_wrongCount > countBefore || !m_wrong.isEmpty()) m_turn.start(pause());
}

void PasswordGate::checkNext(bool newest)
{
    Guess guess = m_waiting.takeAt(choose(newest));
    m_lastAddress = guess.peer->peerAddress();
    const QString address = Admission::addressOf(*guess.peer);
    if (guess.check()) return;
    ++m_wrongCount;
    m_sinceWrong.start();
    m_refusals.add("Refused a wrong password from", address);
    guess.turnsLeft = pause() == 0ms ? 0 : turnsUntilAnswer;
    m_wrong.append(std::move(guess));
}

// After the checks: whoever tries again at once waits behind those who come during the pause.
void PasswordGate::answerWrong()
{
    for (Guess& guess : std::exchange(m_wrong, {}))
        if (guess.turnsLeft-- > 0)
            m_wrong.append(std::move(guess));
        else if (!guess.hasGone())
            guess.refuse();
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
    constexpr std::chrono::milliseconds longest(1500ms);
    constexpr int answeredAtOnce = 5, doublings = 3;
    if (m_wrongCount < answeredAtOnce) return 0ms;
    return longest / (1 << std::max(0, doublings - (m_wrongCount - answeredAtOnce)));
}
