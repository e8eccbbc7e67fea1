#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/ListItems.h"
#include "qvxsdk/VirtualDevice/EventMessages.h"

template class QVXSDK::QvxList<QVXSDK::VirtualDevice::QvxVirtualVideoDevice>;
template class QVXSDK::QvxList<QVXSDK::VirtualDevice::QvxVirtualAudioDevice>;

namespace QVXSDK::VirtualDevice {

// Distinct triples: formats in ascending order, everything else in the order of addition.
template <class Format, class Size, class Detail>
class FormatTable {
public:
    void add(Format format, const Size& size, const Detail& detail)
    {
        if (const Row row{format, size, detail}; std::ranges::find(mRows, row) == mRows.end())
            mRows.insert(std::ranges::upper_bound(mRows, format, {}, &Row::format), row);
    }
    void merge(const FormatTable& other)
    {
        if (&other == this) return;
        for (const Row& row : other.mRows) add(row.format, row.size, row.detail);
    }

    QvxList<Format> formats() const
    {
        return column(&Row::format, [](const Row&) { return true; });
    }
    QvxList<Size> sizes(Format format) const
    {
        return column(&Row::size, [&](const Row& row) { return row.format == format; });
    }
    QvxList<Detail> details(Format format, const Size& size) const
    {
        return column(&Row::detail, [&](const Row& row) { return row.format == format && row.size == size; });
    }

private:
    struct Row {
        Format format;
        Size size;
        Detail detail;
        bool operator==(const Row&) const = default;
    };

    template <class Value, class Filter>
    QvxList<Value> column(Value Row::*field, Filter matches) const
    {
        QvxList<Value> values;
        for (const Row& row : mRows)
            if (matches(row) && std::find(values.begin(), values.end(), row.*field) == values.end())
                values.pushBack(row.*field);
        return values;
    }

    std::vector<Row> mRows;
};

struct VideoFormatTable : FormatTable<QvxVideoFormat, QvxResolution, QvxFrameRate> {};
struct AudioFormatTable : FormatTable<QvxAudioFormat, int, int> {};

// --- Properties -----------------------------------------------------------------------------------------

QvxVirtualVideoDeviceProperty::QvxVirtualVideoDeviceProperty() : mTable(std::make_shared<VideoFormatTable>())
{
}

void QvxVirtualVideoDeviceProperty::addSupportedProperty(const QvxVideoFormat& format,
                                                         const QvxResolution& size, const QvxFrameRate& rate)
{
    mTable->add(format, size, rate);
}

void QvxVirtualVideoDeviceProperty::addSupportedProperty(const QvxVirtualVideoDeviceProperty& other)
{
    mTable->merge(*other.mTable);
}

QvxList<QvxVideoFormat> QvxVirtualVideoDeviceProperty::getSupportedFormat() const
{
    return mTable->formats();
}

QvxList<QvxResolution>
QvxVirtualVideoDeviceProperty::getSupportedResolution(const QvxVideoFormat& format) const
{
    return mTable->sizes(format);
}

QvxList<QvxFrameRate> QvxVirtualVideoDeviceProperty::getSupportedFrameRate(const QvxVideoFormat& format,
                                                                           const QvxResolution& size) const
{
    return mTable->details(format, size);
}

QvxVirtualAudioDeviceProperty::QvxVirtualAudioDeviceProperty() : mTable(std::make_shared<AudioFormatTable>())
{
}

void QvxVirtualAudioDeviceProperty::addSupportedProperty(const QvxAudioFormat& format, const int& sampleRate,
                                                         const int& channels)
{
    mTable->add(format, sampleRate, channels);
}

void QvxVirtualAudioDeviceProperty::addSupportedProperty(const QvxVirtualAudioDeviceProperty& other)
{
    mTable->merge(*other.mTable);
}

QvxList<QvxAudioFormat> QvxVirtualAudioDeviceProperty::getSupportedFormat() const
{
    return mTable->formats();
}

QvxList<int> QvxVirtualAudioDeviceProperty::getSupportedSampleRate(const QvxAudioFormat& format) const
{
    return mTable->sizes(format);
}

QvxList<int> QvxVirtualAudioDeviceProperty::getSupportedChannels(const QvxAudioFormat& format,
                                                                 const int& sampleRate) const
{
    return mTable->details(format, sampleRate);
}

// --- Records --------------------------------------------------------------------------------------------

QvxVirtualDevice::~QvxVirtualDevice() = default;

void QvxVirtualVideoDevice::addSupportedProperty(const QvxVirtualVideoDeviceProperty& property)
{
    mProperty.addSupportedProperty(property);
}

void QvxVirtualAudioDevice::addSupportedProperty(const QvxVirtualAudioDeviceProperty& property)
{
    mProperty.addSupportedProperty(property);
}

// --- Messages -------------------------------------------------------------------------------------------

namespace {

const char logTag[] = "QvxVirtualDeviceEventMessage";

template <class Message>
const Message* messageAs(const char* caller, const QvxVirtualDeviceEventMessage* message)
{
    const auto* const concrete = dynamic_cast<const Message*>(message);
    if (!concrete) QVX_LOG_AS(caller, WARNING, "%s", message ? "invalid message type" : "message is null");
    return concrete;
}

} // namespace

QvxVirtualDeviceEventMessage::~QvxVirtualDeviceEventMessage() = default;

QvxResult QvxVirtualDeviceEventMessage::parseClientConnect(const QvxVirtualDeviceEventMessage* message,
                                                           int& processId, QvxString& processName)
{
    const auto* const client = messageAs<VirtualDeviceClientConnectEventMessage>(__func__, message);
    if (!client) return INVALID_PARAMETER;
    processId = client->mProcessId;
    processName.setString(client->mProcessName.c_str());
    return SUCCESS;
}

QvxResult QvxVirtualDeviceEventMessage::parseVideoFormatChange(const QvxVirtualDeviceEventMessage* message,
                                                               QvxVideoFormat& format, QvxResolution& size,
                                                               QvxFrameRate& rate)
{
    const auto* const change = messageAs<VirtualDeviceVideoFormatChangeEventMessage>(__func__, message);
    if (!change) return INVALID_PARAMETER;
    format = change->mFormat.format;
    size = change->mFormat.resolution;
    rate = change->mFormat.frameRate;
    return SUCCESS;
}

} // namespace QVXSDK::VirtualDevice
