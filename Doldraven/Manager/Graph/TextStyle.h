// The content and look of a text source, as it is stored.
#pragma once
#include <QColor>
#include <QImage>
#include <QString>
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>
#include <qvxsdk/Source/QvxTextParam.h>

class DeviceSettingController;

struct TextStyle {
    QString text;
    QString family;
    QString face; // "Bold Italic"; empty for the font's default
    int size = 256;
    QColor color = Qt::white;
    int alignment = 0; // 0 left, 1 centre, 2 right

    static TextStyle load(const DeviceSettingController& settings);
    void store(DeviceSettingController& settings) const;
    // The text on an image of the size `area`.
    QVXSDK::Source::QvxTextParam toParam(QSize area) const;
    // The text as the scene shows it on `canvas`, reduced to about `width` pixels. Transparent elsewhere.
    QImage render(QSize canvas, int width) const;
    // The largest size, up to the current one, at which the text fits `canvas` without wrapping.
    int unwrappedSize(QSize canvas) const;
    // The part that the letters cover, with a small margin, when the text fills `box` with this crop and
    // orientation.
    QRect lettersIn(const QRect& box, QSize canvas,
                    const QVXSDK::Graph::Mixer::QvxVideoOverlayInfo& overlay = {}) const;
};
