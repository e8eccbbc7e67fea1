// Limits how many passwords strangers can try, however many connections they open.
//
//     m_gate.enter(*socket, [=] { … return isRight; });
//
// The first few wrong passwords are answered at once. From then on the peers wait for turns, with pauses that
// grow to two seconds. So a peer learns nothing by hanging up early, and the time of its answer does not
// depend on its password.
//
// Each turn checks the newest peer and the oldest. Strangers who wait for their answers return at once and
// then wait behind whoever comes after them; those who come and go never get old. So the right password is
// usually in after one or two turns, and at the latest when all who came before it have been checked.
#pragma once
#include "web/admission/RefusalLog.h"
#include <QElapsedTimer>
#include <QHostAddress>
#include <QPointer>
#include <functional>

class QWebSocket;

class VC_API PasswordGate {
public:
    using Check = std::function<bool()>;

    PasswordGate();

    // Calls `check` when it is this peer's turn, maybe at once, and never after the peer has gone. It answers
    // the peer, and returns whether the password was right.
    void enter(QWebSocket& peer, Check check);

private:
    struct Guess {
        QPointer<QWebSocket> peer;
        Check check;
    };

    void takeTurn();
    void checkNext(bool newest);
    qsizetype choose(bool newest) const;
    std::chrono::milliseconds pause() const;

    QList<Guess> m_waiting; // oldest first
    QTimer m_turn;          // while it runs, nobody has a turn
    QHostAddress m_lastAddress;
    int m_wrong = 0; // since the last quiet minute
    QElapsedTimer m_sinceWrong;
    RefusalLog m_refusals;
};
