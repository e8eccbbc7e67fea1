// A host that uses the SDK as the application does, through the public headers only: scene graphs with
// optional portrait twins, a graph for the default audio devices, and output graphs without a video mixer
// whose graph source is exchanged on a scene switch. It needs the harness's camera, display and sound server.
//
// Every scene shows the camera (scene 0 owns it, the others reference it), a text, and an image whose grey
// level identifies the scene.
#pragma once
#include "tests/harness/process.h"
#include <chrono>
#include <memory>
#include <qvxsdk/qvxsdk.h>
#include <vector>

struct _XDisplay;

namespace tests {

class Studio {
public:
    using QvxGraph = QVXSDK::Graph::QvxGraph;
    enum Orientation { Landscape, Portrait };

    struct Options {
        QVXSDK::QvxResolution size{640, 360};
        unsigned fps = 60;
        int scenes = 3;
        bool twins = false;
        bool thumbnails = false;
        bool microphone = false; // every scene also carries the harness's microphone
    };

    // Every failing SDK call throws. Scene 0 is on air.
    explicit Studio(const Options& options);
    ~Studio();

    void switchTo(int scene);
    // The two halves of a switch.
    void unlinkOutputs();
    void linkOutputs(int scene);

    // Starts the output graphs, with the desktop audio as their default audio source.
    void startOutputs();
    // Each gets an encoder of its own.
    std::filesystem::path startRecording(Orientation orientation = Landscape);
    void startStream(const std::string& server, const std::string& key);
    // Waits until every encoder has received this many more frames.
    void waitForFrames(unsigned count);
    // Stops all recordings and streams, and returns the sum of their encoders' drop counters.
    std::uint64_t stopEncoding();

    QvxGraph& scene(int index) { return *mScenes[Landscape].at(std::size_t(index)); }
    int cameraId() const { return mCameraId; }

private:
    struct Output {
        std::unique_ptr<QvxGraph> graph;
        int sourceId = -1;
    };
    struct Encoding {
        QvxGraph* graph;
        int encoderId, sinkId;
        bool isStream;
    };

    QVXSDK::QvxResolution sizeOf(Orientation orientation) const;
    QVXSDK::Graph::QvxGraphFeature featureOf(Orientation orientation) const;
    void addScene(int index, Orientation orientation);
    void addCamera(QvxGraph& graph, Orientation orientation);
    void addMicrophone(QvxGraph& graph);
    int createEncoder(Orientation orientation);
    std::uint64_t createWindow(int x, int y, QVXSDK::QvxResolution size);

    const Options mOptions;
    const std::vector<Orientation> mOrientations;
    const vc::harness::Folder mFolder;
    const std::unique_ptr<_XDisplay, int (*)(_XDisplay*)> mDisplay;
    std::vector<std::unique_ptr<QvxGraph>> mScenes[2];
    std::unique_ptr<QvxGraph> mDefaultAudio;
    Output mOutputs[2];
    std::vector<Encoding> mEncodings;
    std::uint64_t mPreviewWindows[2] = {};
    int mPreviewIds[2] = {-1, -1};
    int mCameraId = -1, mMicrophoneId = -1;
    int mOnAir = 0;
    int mRecordings = 0;
};

// What a recording or stream of a Studio shows.
struct Footage {
    struct Frame {
        int scene;             // -1 if the scene's image is missing
        bool hasCamera;        // false if the camera's area is black
        unsigned cameraNumber; // of the camera's frame, modulo 256
    };
    Footage(const std::filesystem::path& file, unsigned fps);

    std::vector<std::size_t> sceneChanges() const; // indices of each new scene's first frame
    int incompleteFrames() const;                  // without image or camera
    int repeatedFrames() const;                    // with the same camera frame as their predecessor
    int newFrames(std::size_t first, std::size_t count) const;
    int fewestNewFrames(unsigned window) const; // in any run of this many frames
    // The longest time in seconds during which a tone of -12 dB is missing, ignoring the file's two ends.
    double longestSilence(double hz) const;

    std::vector<Frame> frames; // as a player shows them, one for each slot
    int missingFrames = 0;     // slots without a frame of their own in the file
    std::vector<float> samples;
    double longestFrameGap = 0; // seconds between two timestamps
    double absentAudio = 0;     // seconds: the longest hole in the track, or its shortfall against the video
};

} // namespace tests
