// The parameters that a graph is built with, and the SDK feature record that follows from it.
#pragma once
#include <QSize>
#include <qvxsdk/Graph/QvxGraphParam.h>

struct GraphFormat {
    int channels = 2;
    bool video = false;
    bool videoMixer = false; // an output graph has none: it passes its graph source through
    QSize size{-1, -1};
    float fps = -1;
    bool hdr = false;
    unsigned thumbnailWindow = 0; // 0 for none
    bool preferVulkan = false;
    bool vsync = false;
};

QVXSDK::Graph::QvxGraphFeature graphFeature(const GraphFormat& format);

// In hundredths, so that 59.94 becomes 5994/100.
QVXSDK::QvxFrameRate toFrameRate(float fps);

// The same size with the longer side upright.
inline QSize portrait(QSize size)
{
    return size.width() > size.height() ? size.transposed() : size;
}
