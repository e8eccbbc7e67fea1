// Limits how many passwords strangers can try, however many connections they open.
//
//     m_gate.enter(*socket, [=] { … return isRight; }, [=] { … });
//
// The first few wrong passwords are answered at once. From then on the peers wait for turns, with pauses that
// grow to 1.5 seconds, and a wrong password is answered only some turns after its check. A check costs a turn
// even if the peer has stopped waiting for the answer, so a peer that hangs up early tries no more passwords.
//
// Each turn checks the newest peer and the oldest. Strangers who wait for their answers are seldom in the
// queue, and return behind whoever came meanwhile; those who come and go never get old. So the right password
// is usually in after one or two turns, and at the latest when all who came before it have been checked.
#pragma once
#include "web/admission/RefusalLog.h"
#include <QElapsedTimer>
#include <QHostAddress>
#include <QPointer>
#include <functional>

class QWebSocket;

class VC_API PasswordGate {
public:
    PasswordGate();

    // Calls `check` when it is this peer's turn, maybe at once. It returns whether the password was right,
    // and then has admitted the peer. Otherwise `refuse` follows, which answers it. Neither is called after
    // the peer has gone.
    void enter(QWebSocket& peer, std::function<bool()> check, std::function<void()> refuse);

private:
    struct Guess {
        QPointer<QWebSocket> peer;
        std::function<bool()> check;
        std::function<void()> refuse;
        int turnsLeft = 0; // until a wrong password is answered

        bool hasGone() const;
    };

    void takeTurn();
    void checkNext(bool newest);
    void answerWrong();
    qsizetype choose(bool newest) const;
    std::chrono::milliseconds pause() const;

    QList<Guess> m_waiting; // oldest first
    QList<Guess> m_wrong;   // checked, and not yet answered
    QTimer m_turn;          // while it runs, nobody has a turn
    QHostAddress m_lastAddress;
    int m_wrongCount = 0; // since the last quiet minute
    QElapsedTimer m_sinceWrong;
    RefusalLog m_refusals;
};
