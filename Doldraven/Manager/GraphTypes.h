// Records, enumerations and graph ids that the managers share with the panels and the main window.
#pragma once
#include "Doldraven/Util/Settings/FillId.h"
#include <QDateTime>
#include <QMetaType>
#include <QSize>
#include <QString>
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>

enum GRAPH_STATE {
    GRAPH_STATE_STOPPED = 0,
    GRAPH_STATE_RUNNING = 1,
};

// The values are stored as "SceneChildType". UiController/Sources/SourceKinds.h tells how to add a kind.
enum GRAPH_SOURCE_TYPE : int {
    GRAPH_SOURCE_VIDEO_DEVICE = 1,
    GRAPH_SOURCE_WINDOW = 2,
    GRAPH_SOURCE_IMAGE = 3,
    GRAPH_SOURCE_AUDIO_DEVICE = 6,
    GRAPH_SOURCE_DESKTOP_AUDIO = 7,
    GRAPH_SOURCE_TEXT = 8,
    GRAPH_SOURCE_MONITOR = 9,
};

constexpr bool isVideoSource(GRAPH_SOURCE_TYPE type)
{
    switch (type) {
    case GRAPH_SOURCE_VIDEO_DEVICE:
    case GRAPH_SOURCE_WINDOW:
    case GRAPH_SOURCE_IMAGE:
    case GRAPH_SOURCE_TEXT:
    case GRAPH_SOURCE_MONITOR:
        return true;
    case GRAPH_SOURCE_AUDIO_DEVICE:
    case GRAPH_SOURCE_DESKTOP_AUDIO:
        break;
    }
    return false;
}

enum class SourceState {
    Open,
    Opening, // an invisible stand-in keeps its place
    Missing, // the placeholder image stands there
};

// A source has two ids. The device id is its key in the graph and in the settings and survives restarts.
// The source id is the SDK's; it changes whenever the source is rebuilt.
struct GraphVideoSourceInfo {
    int nSourceId = -1;
    QString strDeviceName; // display name
    int nWidth = -1;       // the source's own size
    int nHeight = -1;
    QString strDeviceId;
    bool bBuildFail = false; // Missing; see state()
    GRAPH_SOURCE_TYPE nSourceType = GRAPH_SOURCE_VIDEO_DEVICE;
    QString strDevicePath;  // image file, window handle or screen descriptor
    QString strCaptureName; // window title or screen descriptor
    QDateTime openedAt;
    QList<qulonglong> formerWindows; // the handles of those that a window source had before

    // Cameras and capture cards
    bool bIsCopySource = false; // shows a device that another source has opened
    bool bOpening = false;      // of any source; see state()
    int nVideoFormat = -1;      // a QvxVideoFormat
    QSize frameRate{-1, -1};    // numerator and denominator

    SourceState state() const
    {
        if (bOpening) return SourceState::Opening;
        return bBuildFail ? SourceState::Missing : SourceState::Open;
    }
};

// The devices that record to their own SD card, taken together.
struct DeviceRecordStatus {
    bool bHasDevice = false;
    bool bHasSdCard = true;
    bool bIsSdCardSpaceEnough = true; // at least a minute
    bool bIsSdRecording = false;
    bool bIsSdFormatMatch = true;
    bool bIsSdCardFail = false;
};

// The source recordings, taken together.
struct VrrRecordStatus {
    bool bIsRecording = false;
    bool bIsRecordTimeLow = false; // 15 minutes or less
    bool bIsSpaceEnough = true;    // at least 200 MB
};

struct DeviceRecordState {
    bool recording = false;
    qint64 elapsedMs = 0;
    int remainingSeconds = -1; // -1 while unknown
};

// What a capture card delivers.
struct SourceFpsInfo {
    QString fps = QStringLiteral("0.0"); // measured, with two decimals
    bool hdr = false;
};

// The kinds of video encoder that this computer has.
struct VideoEncoderSupport {
    bool h264 = false, hevc = false, av1 = false;
    bool nvidiaH264 = false, nvidiaHevc = false, nvidiaAv1 = false;
    bool tenBit = false, tenBitAv1 = false; // for HDR
};

struct GraphAudioSourceInfo {
    int nSourceId = -1; // -1 while the device is being opened, and when that failed
    int nOrder = -1;    // 1 is the first
    QString strDeviceName;
    QString strDeviceId;
    QString strDevicePath;
    bool bBuildFail = false;     // the device is missing or could not be opened
    bool bIsAutoSpeaker = false; // follows the system's default output
    GRAPH_SOURCE_TYPE nSourceType = GRAPH_SOURCE_AUDIO_DEVICE;
    QString strContainerId;
    int nChannel = 2;
    int nSampleRate = 48000;
    bool bIsCopySource = false; // reads the source of the graph that opened this Dolby card
    bool bDolbyActive = false;  // the card's bitstream endpoint is in the graph too
    // Set on the record of a bitstream endpoint: the card's regular endpoint, whose settings and row it
    // shares.
    QString strMainDeviceId;
};

// An audio source as remote-control clients name it.
struct AudioInputInfo {
    QString strName;
    QString strDeviceId;
    QString strGraphId;
};

// One entry of an ordered source list. For audio sources only `overlayInfo.mZOrder` is used, as the order.
struct OrderedSourceInfo {
    QVXSDK::Graph::Mixer::QvxVideoOverlayInfo overlayInfo;
    QString strName;
    int nSourceId = -1;
    QString strDeviceId;
    GRAPH_SOURCE_TYPE type = GRAPH_SOURCE_VIDEO_DEVICE;
};

// A scene's graph id is a UUID in braces; these are the fixed ones.
namespace GraphId {

inline const QString Output = QStringLiteral("OutputGraph");
inline const QString OutputVertical = QStringLiteral("OutputGraphVertical");
inline const QString DefaultAudio = QStringLiteral("DefaultAudioGraph");
inline const QString Main = QStringLiteral("MainGraph"); // reserved, never a scene
inline const QString VerticalSuffix = QStringLiteral("_vertical");

inline bool isOutput(const QString& id)
{
    return id == Output || id == OutputVertical;
}

// True for the portrait twin of a scene.
inline bool isVertical(const QString& id)
{
    return id.endsWith(VerticalSuffix);
}

inline QString toVertical(const QString& id)
{
    return isVertical(id) ? id : id + VerticalSuffix;
}

inline QString toHorizontal(const QString& id)
{
    return isVertical(id) ? id.chopped(VerticalSuffix.size()) : id;
}

} // namespace GraphId

// The device id that the default audio graph holds while the computer has no microphone.
inline const QString NoDefaultMicId = QStringLiteral("none_default_mic");
// The device id of the source that captures whichever output is the system's default.
inline const QString DefaultSpeakerId = QStringLiteral("default_speaker");

Q_DECLARE_METATYPE(GRAPH_STATE)
Q_DECLARE_METATYPE(GRAPH_SOURCE_TYPE)
