// Fetches the addresses and keys that targets with a linked account stream to, all side by side.
//
//   auto* addresses = new StreamAddresses(targets, this);
//   connect(addresses, &StreamAddresses::fetched, …);      // after ten seconds at most for each attempt
//   addresses->fetch();                                    // again for those that failed
#pragma once
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/Util/Cloud/CloudTypes.h"
#include <QMap>

class StreamAddresses : public QObject {
    Q_OBJECT

public:
    StreamAddresses(const QList<StreamTargetInfo>& targets, QObject* parent)
        : QObject(parent), m_targets(targets)
    {
    }

    // Tokens of linked accounts run out after a while. Call this once at the start of the program.
    static void renewTokens();

    // Whether every target has an address, as those of a custom server do from the start.
    bool isComplete() const { return readyTargets().size() == m_targets.size(); }
    QList<StreamTargetInfo> readyTargets() const;
    const QList<StreamTargetInfo>& targets() const { return m_targets; }
    // Why a target has no address; nothing for one that has.
    std::optional<CloudResult> failureOf(const StreamTargetInfo& target) const;

    void fetch();

signals:
    void fetched();

private:
    void onAddress(qsizetype index, const StreamAddress& address);

    QList<StreamTargetInfo> m_targets;
    QMap<QString, CloudResult> m_failures;
    int m_pending = 0;
};
