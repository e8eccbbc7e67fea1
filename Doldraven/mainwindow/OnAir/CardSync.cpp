#include "Doldraven/mainwindow/OnAir/CardSync.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "ui/MessageDialog.h"

namespace {

GlobalSettingController& store()
{
    return *GlobalSettingController::getInstance();
}

struct Cards {
    Cards() { CSceneManager::singleton()->checkOutputGraphDeviceStatus(status, remainTimes); }
    CardState state() const { return judgeCards(status, remainTimes.values()); }

    DeviceRecordStatus status;
    QMap<QString, int> remainTimes;
};

} // namespace

CardSync::CardSync(OnAirMessages& messages) : m_messages(messages)
{
    connect(CSceneManager::singleton(), &CSceneManager::deviceRecordingChanged, this, &CardSync::checkCards);
}

void CardSync::confirmStart(const std::function<void()>& start)
{
    const Cards cards;
    if (!cards.status.bHasDevice || cards.status.bIsSdRecording) return proceed(false, start);
    const bool wanted = store().getIsSyncDeviceRecord();
    if (!store().getShowSyncDeviceRecordMsg() || (wanted && cards.state() == CardState::WrongFormat))
        return proceed(wanted, start);

    MessageDialog* const question = m_messages.askCardRecording([this, start](bool useCard, bool askAgain) {
        store().setShowSyncDeviceRecordMsg(askAgain);
        store().setIsSyncDeviceRecord(useCard);
        proceed(useCard, start);
    });
    if (!question) return;
    const auto showCard = [question] { question->updateErrorMsgAndBtn(Cards().status.bHasSdCard); };
    connect(CSceneManager::singleton(), &CSceneManager::deviceRecordingChanged, question, showCard);
    showCard();
}

void CardSync::startWithoutQuestion(const std::function<void()>& start)
{
    m_messages.closeCardQuestion();
    const Cards cards;
    const bool usable =
        cards.status.bHasDevice && !cards.status.bIsSdRecording && !endsRecording(cards.state());
    begin(usable && store().getIsSyncDeviceRecord(), start);
}

void CardSync::proceed(bool useCard, const std::function<void()>& start)
{
    const CardState card = useCard ? Cards().state() : CardState::Fine;
    if (card == CardState::Missing || card == CardState::WrongFormat)
        return m_messages.confirmWithoutCard(card, [this, start] { proceed(false, start); });
    if (card == CardState::Full) return emit full();
    begin(useCard, start);
}

void CardSync::begin(bool useCard, const std::function<void()>& start)
{
    m_wanted = useCard;
    m_card = CardState::Fine;
    CSceneManager::singleton()->checkDeviceRecordFormatChanged();
    start();
}

void CardSync::follow(OutputState recording)
{
    const bool running = recording == OutputState::Running;
    store().setIsCurrentSyncDeviceRecord(m_wanted && (running || recording == OutputState::Paused));
    const bool record = m_wanted && running;
    if (std::exchange(m_cardsRecord, record) == record) return;
    CSceneManager::singleton()->startOutputGraphDeviceRecord(record);
    // Not from inside the recording's change of state, which a failure would change again.
    QMetaObject::invokeMethod(this, &CardSync::checkCards, Qt::QueuedConnection);
}

bool CardSync::isActive() const
{
    return store().getIsCurrentSyncDeviceRecord();
}

void CardSync::checkCards()
{
    if (!isActive()) return;
    const CardState card = Cards().state();
    if (std::exchange(m_card, card) == card) return;
    emit cardStateChanged();
    if (endsRecording(card)) emit failed();
    if (card == CardState::Low)
        emit runningLow();
    else if (card == CardState::Full)
        emit full();
    else if (card != CardState::Fine)
        m_messages.showCardProblem(card);
}
