// Each video effect as one row: the element that does it, and how its values reach that element.
#pragma once
#include <array>
#include <gst/gst.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessor.h>
#include <span>

namespace QVXSDK::Source::Processor::Video {

struct EffectPlace {
    QvxResolution size; // of the source's pictures
    Graph::QvxGraphicsAPI api;
    Graph::QvxFlipMethod flip;
};

struct Effect {
    QvxVideoProcessorType type;
    // A floating reference, or null with a log line when there is no such element.
    GstElement* (*create)(const EffectPlace& place, const QvxVideoProcessor& values);
    // Null for one without values. Only for values that are valid.
    void (*apply)(GstElement* element, const EffectPlace& place, const QvxVideoProcessor& values);
};

// In the order in which they work on a picture.
std::span<const Effect> videoEffects();

// The sticker's element is told whether the picture lies on its side.
void setStickerFlip(GstElement* sticker, Graph::QvxFlipMethod flip);

// The 3 x 3 matrix, row by row, that maps the corners of a rectangle onto four points.
using Matrix = std::array<double, 9>;
Matrix getPerspective(const QvxVideoPerspectiveTransformProcessor& values);

} // namespace QVXSDK::Source::Processor::Video
