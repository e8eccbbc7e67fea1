// Runs the update tool, a program that looks for a newer version of Vireocast and installs it if the user
// agrees. There is one, on the GUI thread.
//
//   ShareMemoryComunication::getInstance()->startUpdateToolAndWait(this, [this](const QString& result) { …
//   });
//
// The file "UpdateIni" in the program folder says where the tool lies.
#pragma once
#include "platform/process/process.h"
#include "web/TextChannel.h"
#include <QObject>
#include <QTimer>
#include <functional>
#include <optional>

class ShareMemoryComunication : public QObject {
    Q_OBJECT
public:
    // Gets what the tool found out:
    //   "1|1|0"    there is a newer version, which the user was offered
    //   "1|0|0"    there is none
    //   "1|0|-1"   the service did not answer
    //   ""         the tool could not be started or runs already
    using Ended = std::function<void(const QString& result)>;

    // How the software catalogue lists Vireocast.
    static constexpr const char *productId = "46", *subCategoryId = "180";

    static ShareMemoryComunication* getInstance();

    // Returns at once. `ended` is called when the tool has ended, unless `owner` is destroyed before. While
    // the tool runs, a further call raises its window and waits for the same one. The tool also outlives the
    // application.
    void startUpdateToolAndWait(QObject* owner, Ended ended);
    // Ends a tool that has not found a newer version yet, and so has no window. Its result is "".
    void cancelSearch();

signals:
    void toolEnded(const QString& result);

private:
    ShareMemoryComunication();
    void timeToRead();

    QString m_toolPath;
    QString m_resultKey;
    QString m_commandKey;
    std::optional<TextChannel> m_results;
    std::optional<vc::process::Child> m_tool;
    QString m_lastResult;
    QTimer m_pollTimer;
};
