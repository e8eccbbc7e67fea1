// Where a source lies in the mixed picture. The entry keeps the place until the source has a pad at the
// mixer.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

// The numbers of an overlay and the pad's names for them.
struct Place {
    const char* property;
    int (*value)(const Mixer::QvxVideoOverlayInfo&);
};
using Info = const Mixer::QvxVideoOverlayInfo&;
constexpr Place places[] = {
    {"xpos", [](Info info) { return info.mX; }},
    {"ypos", [](Info info) { return info.mY; }},
    {"width", [](Info info) { return info.mSize.mWidth; }},
    {"height", [](Info info) { return info.mSize.mHeight; }},
    {"crop-left", [](Info info) { return info.mCropLeft; }},
    {"crop-top", [](Info info) { return info.mCropTop; }},
    {"crop-right", [](Info info) { return info.mCropRight; }},
    {"crop-bottom", [](Info info) { return info.mCropBottom; }},
};

} // namespace

int GraphImpl::getVideoOverlayInfo(int sourceId, Mixer::QvxVideoOverlayInfo& overlay) const
{
    const auto found = mSources.find(sourceId);
    if (found == mSources.end()) {
        QVX_LOG(WARNING, "Unknown source ID %d.", sourceId);
        return UNKNOWN_SOURCE_ID;
    }
    if (!hasVideoMixer() && !isPassThroughMixer()) {
        QVX_LOG(WARNING, "Overlay is not supported if video mixer is disabled");
        return NOT_SUPPORTED;
    }
    // A shown graph can be placed, but hosts that ask take it for none of their pictures.
    if (!found->second.overlay || found->second.shownGraph) {
        QVX_LOG(WARNING, "Source type [%d] is not supported", found->second.source->getSourceType());
        return NOT_SUPPORTED;
    }
    overlay = *found->second.overlay;
    return SUCCESS;
}

int GraphImpl::setVideoOverlayInfo(int sourceId, const Mixer::QvxVideoOverlayInfo& overlay)
{
    const auto found = mSources.find(sourceId);
    if (found == mSources.end()) {
        QVX_LOG(WARNING, "Unknown source ID %d.", sourceId);
        return UNKNOWN_SOURCE_ID;
    }
    if (!isVideoOverlayInfoValid(overlay)) {
        QVX_LOG(WARNING, "Invalid video overlay info");
        return INVALID_PARAMETER;
    }
    return setOverlayInfo(found->second, overlay, false);
}

// Writes what changed; `initial`: everything.
int GraphImpl::setOverlayInfo(SourceEntry& entry, Mixer::QvxVideoOverlayInfo overlay, bool initial)
{
    if (!entry.overlay) {
        if (entry.source->hasVideo())
            QVX_LOG(WARNING, "video mixer is not enabled");
        else
            QVX_LOG(WARNING, "Source type [%d] is not supported", entry.source->getSourceType());
        return NOT_SUPPORTED;
    }
    const Mixer::QvxVideoOverlayInfo before = *entry.overlay;
    if (entry.mixerPad) {
        for (const Place& place : places)
            if (initial || place.value(overlay) != place.value(before))
                g_object_set(entry.mixerPad, place.property, place.value(overlay), nullptr);
        if (initial || overlay.mAlpha != before.mAlpha)
            g_object_set(entry.mixerPad, "alpha", overlay.mAlpha / 100.0, nullptr);
        if (initial || overlay.mFlip != before.mFlip) {
            g_object_set(entry.mixerPad, "flip-method", GstHelper::getFlipMethod(overlay.mFlip), nullptr);
            entry.source->setFlipMethod(overlay.mFlip);
        }
        if (initial && !overlay.mZOrder) { // nobody chose one: the mixer puts the newest on top
            guint order = 0;
            g_object_get(entry.mixerPad, "zorder", &order, nullptr);
            overlay.mZOrder = int(order);
        } else if (initial || overlay.mZOrder != before.mZOrder) {
            g_object_set(entry.mixerPad, "zorder", guint(std::max(overlay.mZOrder, 0)), nullptr);
        }
    }
    entry.overlay = overlay;
    return SUCCESS;
}

} // namespace QVXSDK::Graph
