#include "Doldraven/Manager/Graph/GraphLink.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

class GraphLink::Exchange {
public:
    explicit Exchange(Media media) : m_media(media) {}

    // Returns false when `source` is already the requested one.
    bool request(const std::shared_ptr<SdkGraph>& source)
    {
        const std::lock_guard lock(m_requestMutex);
        return std::exchange(m_requested, source) != source;
    }

    // Makes the reader's source the requested one.
    bool apply(Graph::QvxGraph& reader)
    {
        const std::lock_guard lock(m_applyMutex);
        const std::shared_ptr<SdkGraph> source = requested();
        if (source == m_source) return true;
        if (m_source) {
            if (const QvxResult result = reader.removeSource(m_sourceId); result != SUCCESS) {
                UI_LOG(Error) << "Cannot remove a graph source, result =" << result;
                return false;
            }
            m_source.reset();
        }
        if (!source) return true;

        Source::QvxGraphSourceProperty property;
        property.mGraph = &source->api();
        property.mVideo = m_media == VideoAndAudio;
        if (const QvxResult result = reader.addSource(property, m_sourceId); result != SUCCESS) {
            UI_LOG(Error) << "Cannot add a graph source, result =" << result;
            return false;
        }
        m_source = source;
        return true;
    }

private:
    std::shared_ptr<SdkGraph> requested()
    {
        const std::lock_guard lock(m_requestMutex);
        return m_requested;
    }

    const Media m_media;
    std::mutex m_requestMutex;
    std::shared_ptr<SdkGraph> m_requested;
    std::mutex m_applyMutex;
    std::shared_ptr<SdkGraph> m_source;
    int m_sourceId = -1;
};

GraphLink::GraphLink(std::shared_ptr<SdkGraph> reader, Media media)
    : m_reader(std::move(reader)), m_exchange(std::make_shared<Exchange>(media))
{
}

GraphLink::~GraphLink()
{
    unlink();
}

bool GraphLink::link(const std::shared_ptr<SdkGraph>& source, bool readerRunning)
{
    if (!m_exchange->request(source)) return true;
    const int request = ++m_request;
    if (!readerRunning) {
        // The source must be there when the graph starts, and registering it costs nothing.
        if (m_exchange->apply(m_reader->api())) return true;
        m_exchange->request(nullptr);
        return false;
    }
    m_reader->post([exchange = m_exchange](Graph::QvxGraph& api) { return exchange->apply(api); }, this,
                   [this, request](bool linked) {
                       if (!linked && request == m_request) m_exchange->request(nullptr);
                   });
    return true;
}

bool GraphLink::unlink()
{
    const bool wasLinked = m_exchange->request(nullptr);
    if (wasLinked) m_reader->post([exchange = m_exchange](Graph::QvxGraph& api) { exchange->apply(api); });
    return wasLinked;
}
