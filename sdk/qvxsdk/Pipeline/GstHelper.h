// Building blocks for the SDK's pipelines: elements by factory name, the element names of a graphics API,
// caps, and editing of running pipelines. Callable from any thread. Failures are logged here, so callers only
// propagate them.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <gst/gst.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxBackground.h>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/QvxString.h>
#include <string>
#include <vector>

namespace QVXSDK::GstHelper {

using Graph::QvxFlipMethod;
using Graph::QvxGraphicsAPI;

// --- Elements ------------------------------------------------------------------------------------

// Null when the factory is missing. The first form also adds the element to the bin.
GstElement* createElement(GstElement* bin, const char* factory, const char* name = nullptr);
GstElement* createElement(const char* factory, const char* name = nullptr);

// The factory name for a role on a graphics API; empty when the API has none.
std::string getMixerName(QvxGraphicsAPI api);
std::string getUploadName(QvxGraphicsAPI api);
std::string getDownloadName(QvxGraphicsAPI api);
std::string getConvertName(QvxGraphicsAPI api);
std::string getTransformationName(QvxGraphicsAPI api);
std::string getPreviewName(QvxGraphicsAPI api);
std::string getTestName(QvxGraphicsAPI api);
std::string getMemoryName(QvxGraphicsAPI api); // the caps feature: "(memory:D3D11Memory)"
std::string getBeautyFaceName(QvxGraphicsAPI api);
std::string getATANRName(QvxGraphicsAPI api);
std::string getNL2DNRName(QvxGraphicsAPI api);
std::string getPerspectiveTransformName(QvxGraphicsAPI api);
std::string getBlurName(QvxGraphicsAPI api);

// --- Formats and caps ----------------------------------------------------------------------------

struct MediaType {
    std::string mediaType;  // "video/x-raw"; empty for an unknown format
    std::string formatName; // "BGRA"; empty for coded media
};

std::string getFormatName(QvxGraphicsAPI api, bool tenBit); // what the graph's mixer works in
unsigned getFlipMethod(QvxFlipMethod flip);                 // the value of the property "flip-method"
QvxAudioFormat getInternalAudioFormat();
MediaType getAudioMediaType(QvxAudioFormat format);
MediaType getVideoMediaType(QvxVideoFormat format);
// For conversion targets. Returns 0, or -8 with the outputs unchanged.
int getVideoMediaTypeChecked(QvxVideoFormat format, std::string& mediaType, std::string& formatName);
QvxVideoFormat parseVideoFormat(const std::string& name); // a format name, or a coded media type
bool isRGBVideoFormat(QvxVideoFormat format);

// By the features of the caps' first structure.
bool hasD3D11Memory(const GstCaps* caps);
bool hasGLMemory(const GstCaps* caps);
bool hasSystemMemory(const GstCaps* caps);
bool hasVulkanImage(const GstCaps* caps);
std::string getCapsMemoryType(const GstCaps* caps); // "D3D11Memory"

std::string getColorimetry(const QvxResolution& size); // for raw formats that are not RGB

// New caps that the caller releases; null when the format or the number of channels has none.
GstCaps* createCaps(QvxAudioFormat format, int rate, unsigned channels, const std::string& channelMask = {});
GstCaps* getSourceVideoCaps(QvxGraphicsAPI api, const QvxResolution& size, const QvxFrameRate& rate,
                            bool tenBit, bool squarePixels);
GstCaps* getTextVideoCaps(QvxVideoFormat format, const QvxResolution& size);
GstCaps* getVideoCaps(QvxVideoFormat format, const QvxResolution& size, const QvxFrameRate& rate);
GstCaps* getMemoryVideoCaps(QvxVideoFormat format, QvxGraphicsAPI api, const QvxResolution& size,
                            const QvxFrameRate& rate);

// --- Editing a running pipeline ------------------------------------------------------------------
//
// The stream is held between two buffers while its elements are relinked: none is lost, and none needs
// to flow. Never from a streaming thread of the pipeline. A stream that cannot be held within 2 seconds
// (its buffer is stuck further down) leaves everything as it was, and the answer is false.

// Runs `work` while no data passes the source pad: on the streaming thread before the next buffer, or on some
// thread if none arrives within `limit`. The default is long enough for a frame at 24 fps and for any audio.
// Returns the result of `work`.
bool whileIdle(GstPad* pad, std::function<bool()> work,
               std::chrono::milliseconds limit = std::chrono::milliseconds(60));

// Inserts after `anchor`'s "src" pad, in order and in the pipeline's state. Takes ownership of the elements;
// on failure they are released.
bool insertElements(GstElement* anchor, const std::vector<GstElement*>& elements);
bool insertElement(GstElement* anchor, GstElement* element);

// Drains a linked chain, removes and releases its elements, and links its neighbours. A chain that ends in a
// sink is simply cut off.
bool blockAndRemoveElements(const std::vector<GstElement*>& elements);
bool removeElement(GstElement* element);

// Stops one element, takes it out of its bin and releases it; null is fine. Always true.
bool dropElement(GstElement* element);

// --- The rest ------------------------------------------------------------------------------------

// The sample converted to `target` in ordinary memory, or null. Takes at most 2 seconds.
GstSample* downloadSample(GstSample* sample, QvxVideoFormat target, QvxGraphicsAPI api,
                          const char* pipelineName = nullptr);

// PLAYING within `timeout` nanoseconds: 0, else NOT_READY.
QvxResult runPipeline(GstElement* pipeline, GstClockTime timeout);

// Sets "background" and what belongs to it, on the mixer and on other elements that have it.
void setMixerBackground(GstElement* element, const QvxBackground& background);

// Encodes a path for the suite's elements: zero-terminated UTF-16 as bytes. Returns a floating reference.
GVariant* pathBytes(const QvxWString& path);

// True when the field has that type; else `value` stays as it is.
bool getStructureBoolean(const GstStructure* structure, const char* field, bool& value);
bool getStructureString(const GstStructure* structure, const char* field, std::string& value);

} // namespace QVXSDK::GstHelper
