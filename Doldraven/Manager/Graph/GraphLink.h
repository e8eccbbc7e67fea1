// One input of a graph that takes the audio, or video and audio, of another graph.
//
// On a running graph the exchange happens on its worker, because the SDK may be busy finishing a file; only
// the latest request is carried out. The link keeps the other SDK graph alive for as long as it reads from
// it.
#pragma once
#include <QObject>
#include <memory>

class SdkGraph;

class GraphLink : public QObject {
public:
    enum Media { Audio, VideoAndAudio };

    GraphLink(std::shared_ptr<SdkGraph> reader, Media media);
    ~GraphLink() override;

    // Replaces the current source. Returns false when the SDK refuses it at once; a refusal on the worker is
    // logged and leaves the link empty.
    bool link(const std::shared_ptr<SdkGraph>& source, bool readerRunning);
    bool unlink(); // false when there was no source

private:
    class Exchange;

    std::shared_ptr<SdkGraph> m_reader;
    std::shared_ptr<Exchange> m_exchange; // shared with the jobs
    int m_request = 0;
};
