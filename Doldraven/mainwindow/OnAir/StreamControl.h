// Starts and stops the live streams. All targets of a start go on air together, or none does.
#pragma once
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/mainwindow/OnAir/OutputControl.h"

class OnAirMessages;
class StreamAddresses;

class StreamControl : public OutputControl {
    Q_OBJECT

public:
    explicit StreamControl(OnAirMessages& messages) : m_messages(messages) {}

    // Shows the enabled targets and starts them when the user confirms.
    void confirmAndStart();

    // These start without a question. They return false when there is no target or a stream already runs;
    // the outcome of a start follows as stateChanged(), and a failure is shown to the user.
    bool checkStreamPlatformAndStartQuickly();
    bool startMultiStream(const QList<StreamTargetInfo>& targets);
    // Without a bitrate (in kbit/s) the stream takes the stored one.
    bool startStream(const QString& url, const QString& key, int bitRate = 0);

    // The running targets with their status, the landscape ones first.
    QList<StreamTargetInfo> targets() const;

signals:
    // A stream was requested, but no target is enabled.
    void openMultiCdnPage();

private:
    void stopOn(GraphOutputs& outputs, const JoinedCallback& stopped) override;

    bool begin(const QList<StreamTargetInfo>& targets, const StreamSettings& settings);
    void fetchAddresses(StreamAddresses* addresses);
    void onAddressesFetched(StreamAddresses* addresses, const StreamSettings& settings);
    void startStreams(const QList<StreamTargetInfo>& targets, const StreamSettings& settings);
    QList<StreamTargetInfo> enabledTargetsOrOpenSettings();

    OnAirMessages& m_messages;
};
