// Lets devices record on their own SD card together with the program recording. It asks the user before a
// start, makes the devices follow the recording's state, and watches their cards meanwhile.
#pragma once
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include <QObject>
#include <functional>

class OnAirMessages;

class CardSync : public QObject {
    Q_OBJECT

public:
    explicit CardSync(OnAirMessages& messages);

    // Calls `start` unless the user or a full card refuses; at once when there is nothing to ask.
    void confirmStart(const std::function<void()>& start);
    // Does as the user has chosen before. Cards that cannot record are left out.
    void startWithoutQuestion(const std::function<void()>& start);
    // Asks nothing either.
    void begin(bool useCard, const std::function<void()>& start);
    void follow(OutputState recording);

    bool isActive() const;                      // the cards take part in the recording that runs
    bool areWanted() const { return m_wanted; } // in the current or last recording
    // As last seen by a recording that the cards took part in.
    CardState cardState() const { return m_card; }

signals:
    void cardStateChanged();
    // The receiver tells the user, in one message with the disk if that is in the same state.
    void runningLow();
    void full();
    // The cards cannot go on. The receiver ends the recording.
    void failed();

private:
    void proceed(bool useCard, const std::function<void()>& start);
    void checkCards();

    OnAirMessages& m_messages;
    bool m_wanted = false;
    bool m_cardsRecord = false;
    CardState m_card = CardState::Fine;
};
