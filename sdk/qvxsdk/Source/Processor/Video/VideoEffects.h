// One row per video effect: its element, and how its values are applied.
#pragma once
#include <array>
#include <gst/gst.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessor.h>
#include <span>

namespace QVXSDK::Source::Processor::Video {

struct EffectPlace {
    QvxResolution size; // of the source's frames
    Graph::QvxGraphicsAPI api;
    Graph::QvxFlipMethod flip;
    bool isStarting = false; // the source has not shown a frame yet
};

struct Effect {
    QvxVideoProcessorType type;
    // A floating reference, or null with a log line when there is no such element.
    GstElement* (*create)(const EffectPlace& place, const QvxVideoProcessor& values);
    // Null for one without values. Only for valid values, except for the face sticker.
    void (*apply)(GstElement* element, const EffectPlace& place, const QvxVideoProcessor& values);
};

// In processing order.
std::span<const Effect> videoEffects();

// Passes the source's rotation to the sticker element.
void setStickerFlip(GstElement* sticker, Graph::QvxFlipMethod flip);
// False if the sticker's file could not be loaded.
bool hasSticker(GstElement* sticker);

// The 3 x 3 matrix, row by row, that maps the corners of a rectangle onto four points.
using Matrix = std::array<double, 9>;
Matrix getPerspective(const QvxVideoPerspectiveTransformProcessor& values);

} // namespace QVXSDK::Source::Processor::Video
