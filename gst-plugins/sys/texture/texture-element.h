// What the elements of this plug-in share. A "texture" is a plain buffer under caps with the feature
// memory:D3D11Memory, so that a graph can tell what is meant for its elements from what comes and goes.
#pragma once
#include "platform/gst/ptr.h"
#include "platform/texture/texture.h"
#include <gst/video/video.h>
#include <string>

#define TEXTURE_FEATURE "memory:D3D11Memory"
#define TEXTURE_CAPS(formats) GST_VIDEO_CAPS_MAKE_WITH_FEATURES(TEXTURE_FEATURE, formats)
#define MIXER_FORMATS "{ BGRA, RGB10A2_LE }"

GST_DEBUG_CATEGORY_EXTERN(texture_debug);
#define GST_CAT_DEFAULT texture_debug

namespace vc::elements {

// The caps with the texture feature, or with none.
GstCaps* withFeature(const GstCaps* caps, bool texture);

// Answers a caps or accept-caps query with the pad's template caps. Returns false for other queries.
bool answerFromTemplate(GstPad* pad, GstQuery* query);

// A view of a mapped frame in one of MIXER_FORMATS.
texture::Picture picture(const GstVideoFrame& frame);

// The object lock, for a scope: it guards the properties of elements and pads.
class Locked {
public:
    explicit Locked(gpointer object) : object_(static_cast<GstObject*>(object)) { GST_OBJECT_LOCK(object_); }
    ~Locked() { GST_OBJECT_UNLOCK(object_); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    GstObject* object_;
};

// The compositor marks its pictures as premultiplied; see texture::Alpha.
void registerAlphaMeta();
void markPremultiplied(GstBuffer* buffer);
texture::Alpha alphaOf(GstBuffer* buffer);

bool registerUploadAndDownload(GstPlugin* plugin);
bool registerTestSource(GstPlugin* plugin);
bool registerConvertAndScale(GstPlugin* plugin);
bool registerCompositor(GstPlugin* plugin);
bool registerLiveCompositor(GstPlugin* plugin);
bool registerTransformation(GstPlugin* plugin);
bool registerVideoSink(GstPlugin* plugin);
bool registerToneCurves(GstPlugin* plugin);
bool registerBlur(GstPlugin* plugin);

} // namespace vc::elements
