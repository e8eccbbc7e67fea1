// Turns the SDK's source callbacks into signals that carry only values. The signals are emitted on SDK
// threads; receivers get them queued and look the source up on their own thread.
#pragma once
#include <QList>
#include <QObject>
#include <QSize>
#include <qvxsdk/Source/QvxSourceProperty.h>

class SourceCallbacks : public QObject {
    Q_OBJECT

public:
    SourceCallbacks();

    QVXSDK::QvxFeature<QVXSDK::Source::QvxSourceFPS> fpsMeter();
    void subscribeToEvents(QVXSDK::Source::QvxSourceProperty& property);
    QVXSDK::QvxFeature<QVXSDK::Source::QvxSoundLevel> levelMeter();

signals:
    void sourceLost(int sourceId);
    void fpsMeasured(int sourceId, double fps);
    void windowRenamed(int sourceId, const QString& title);
    void sourceResized(int sourceId, QSize size);
    void levelsMeasured(int sourceId, const QList<double>& levels);
    void noiseDetected(int sourceId);
};
