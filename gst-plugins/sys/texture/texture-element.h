// Helpers for the elements of this plug-in. A "texture" is a plain buffer whose caps carry the feature
// memory:D3D11Memory, which distinguishes frames inside a graph from those that enter or leave it.
#pragma once
#include "platform/gst/ptr.h"
#include "platform/texture/texture.h"
#include <gst/base/gstbasetransform.h>
#include <gst/video/video.h>
#include <string>

#define TEXTURE_FEATURE "memory:D3D11Memory"
#define TEXTURE_CAPS(formats) GST_VIDEO_CAPS_MAKE_WITH_FEATURES(TEXTURE_FEATURE, formats)
#define MIXER_FORMATS "{ BGRA, RGB10A2_LE }"

GST_DEBUG_CATEGORY_EXTERN(texture_debug);
#define GST_CAT_DEFAULT texture_debug

namespace vc::elements {

// Pad templates that several elements share. The first two take every format, the others MIXER_FORMATS.
extern GstStaticPadTemplate textureSink, textureSrc, mixerSink, mixerSrc, mixerInputs;

// Returns a copy of the caps with the texture feature, or with no feature.
GstCaps* withFeature(const GstCaps* caps, bool texture);

// Takes ownership of `caps` and returns their intersection with `filter`, which may be null.
GstCaps* applyFilter(GstCaps* caps, GstCaps* filter);

// Takes ownership of `caps` and fixates them, with the allowed size nearest to this one and square pixels.
GstCaps* fixateNearest(GstCaps* caps, int width, int height);

// Exposes the child's pad that has the template's name.
void addGhostPad(GstElement* bin, GstElement* child, GstStaticPadTemplate* padTemplate);

// Answers a caps or accept-caps query with the pad's template caps. Returns false for other queries.
bool answerFromTemplate(GstPad* pad, GstQuery* query);

// For the decide_allocation of a video filter: reuses the output frames, also when downstream has no pool.
gboolean decideOnPool(GstBaseTransform* filter, GstQuery* query);

// A view of a mapped frame in one of MIXER_FORMATS.
texture::Picture picture(const GstVideoFrame& frame);

// Holds the object lock, which guards the properties of elements and pads.
class Locked {
public:
    explicit Locked(gpointer object) : object_(static_cast<GstObject*>(object)) { GST_OBJECT_LOCK(object_); }
    ~Locked() { GST_OBJECT_UNLOCK(object_); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    GstObject* object_;
};

// A compositor marks its frames as premultiplied; see texture::Alpha.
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
