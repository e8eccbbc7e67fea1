// Takes pictures of the background, for any number of sources at the same time. Each capture keeps to the
// source that it was started for, whatever the host shows in the meantime.
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/CountDown.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/MattingValues.h"
#include "plugins/frame/SourceBinding.h"

class BackgroundCapture : public QObject {
    Q_OBJECT

public:
    using Done = IPluginInterface::EffectRequestDone;
    // Stores and applies what a capture has found.
    using Use = std::function<void(const SourceBinding&, const Matting::Changes&, const Done&)>;

    explicit BackgroundCapture(Use use) : m_use(std::move(use)) {}
    ~BackgroundCapture() override
    {
        blockSignals(true);
        cancelCountDown();
    }

    // Over a visible preview, the user first gets some seconds to leave the scene; `preview` may be null. A
    // second request for the same source joins the first. `done` may be empty.
    void start(const SourceBinding& source, QWidget* preview, int seconds, const Done& done);
    // Ends a capture that has not taken its picture yet.
    void cancelCountDown() { delete m_countDown; }

    bool isRunning(const SourceBinding& source) const { return m_waiting.contains(placeOf(source)); }
    // Of the last capture.
    QVXSDK::QvxResult resultOf(const SourceBinding& source) const
    {
        return m_failures.value(placeOf(source), QVXSDK::SUCCESS);
    }

signals:
    // The result of isRunning() or resultOf() may have changed.
    void changed();

private:
    // Identifies a source by where its values are stored.
    static QString placeOf(const SourceBinding& source);

    void takePicture(const SourceBinding& source);
    void finish(const SourceBinding& source, bool success);

    const Use m_use;
    QPointer<CountDown> m_countDown;
    QMap<QString, QList<Done>> m_waiting;        // by place
    QMap<QString, QVXSDK::QvxResult> m_failures; // by place
};
