// The ranges of every video effect's settings, once for the sliders and once for isValid.
#include "platform/text/text.h"
#include "qvxsdk/Source/Processor/ProcessorSlots.h"
#include <fstream>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessor.h>

namespace QVXSDK::Source::Processor {

QvxVideoProcessor::~QvxVideoProcessor() = default;

namespace Video {
namespace {

using Ints = QvxSettingRange<int>;
using Floats = QvxSettingRange<float>;

constexpr Floats share(float defaultValue)
{
    return {0.0f, 1.0f, defaultValue, 0.001f};
}
constexpr Ints meanRadius{0, 11, 5, 1};
constexpr Floats meanWeight{0.0f, 30.0f, 0.1f, 0.001f};
constexpr Ints qualityLevels{1, 4, 1, 1};
constexpr Ints edgeSmoothLevels{0, 3, 1, 1};

bool isShare(float value)
{
    return within(share(0), value);
}

} // namespace

#define QVX_RANGE(Class, getter, Range, ...)                                                                 \
    void Class::getter(Range& range)                                                                         \
    {                                                                                                        \
        range = __VA_ARGS__;                                                                                 \
    }
QVX_RANGE(QvxVideoNL2DNRProcessor, getSharpnessStrengthRange, Floats, share(0.25f))
QVX_RANGE(QvxVideoNL2DNRProcessor, getLumaNRThresholdRange, Floats, share(0.8f))
QVX_RANGE(QvxVideoNL2DNRProcessor, getLumaNRStrengthRange, Floats, share(0.4f))
QVX_RANGE(QvxVideoNL2DNRProcessor, getNonLocalMeanRadiusRange, Ints, meanRadius)
QVX_RANGE(QvxVideoNL2DNRProcessor, getNonLocalMeanWeightRange, Floats, meanWeight)
QVX_RANGE(QvxVideoBlurProcessor, getStrengthRange, Floats, share(0.0f))
QVX_RANGE(QvxSuperResolutionVideoProcessor, getQualityLevelRange, Ints, qualityLevels)
QVX_RANGE(QvxVideoChromaKeyBGRMProcessor, getEdgeSmoothLevelRange, Ints, edgeSmoothLevels)
// A chroma-key setting's default is the one that a new processor carries.
#define QVX_KEY_RANGE(getter, field)                                                                         \
    QVX_RANGE(QvxVideoChromaKeyBGRMProcessor, getter, Floats, share(QvxVideoChromaKeyBGRMProcessor().field))
QVX_KEY_RANGE(getMinHueRange, minHue)
QVX_KEY_RANGE(getMinSaturationRange, minSaturation)
QVX_KEY_RANGE(getMinValueRange, minValue)
QVX_KEY_RANGE(getMaxHueRange, maxHue)
QVX_KEY_RANGE(getMaxSaturationRange, maxSaturation)
QVX_KEY_RANGE(getMaxValueRange, maxValue)
QVX_KEY_RANGE(getColorPressRedRange, colorPressRed)
QVX_KEY_RANGE(getColorPressBlueGreenRange, colorPressBlueGreen)
QVX_KEY_RANGE(getBackgroundRemovalLevelRange, backgroundRemovalLevel)
QVX_KEY_RANGE(getShadowSmoothRange, shadowSmooth)
QVX_KEY_RANGE(getShadowStrengthRange, shadowStrength)
QVX_KEY_RANGE(getShadowColorBlendRange, shadowColorBlend)
QVX_KEY_RANGE(getEdgeLightnessRange, edgeLightness)
QVX_KEY_RANGE(getEdgeErosionRange, edgeErosion)
QVX_KEY_RANGE(getColorSaturationRange, colorSaturation)
QVX_KEY_RANGE(getSmokeSmoothRange, smokeSmooth)
QVX_KEY_RANGE(getShadowLayerLinePositionRange, shadowLayerLinePosition)
QVX_KEY_RANGE(getBrillianceIntensityRange, brillianceIntensity)
QVX_KEY_RANGE(getShadowLowerBoundRange, shadowLowerBound)
QVX_KEY_RANGE(getShadowUpperBoundRange, shadowUpperBound)
QVX_KEY_RANGE(getEdgeProtectionStrengthRange, edgeProtectionStrength)
#undef QVX_KEY_RANGE
#undef QVX_RANGE

bool QvxVideoFaceStickerProcessor::isValid() const
{
    return !stickerFile.isEmpty() && std::ifstream(vc::text::toUtf8(stickerFile.getString())).is_open();
}
bool QvxVideoATANRProcessor::isValid() const
{
    return true;
}
bool QvxVideoPerspectiveTransformProcessor::isValid() const
{
    return true;
}
bool QvxVideoBlurProcessor::isValid() const
{
    return isShare(strength);
}
bool QvxVideoNL2DNRProcessor::isValid() const
{
    return isShare(sharpnessStrength) && isShare(lumaNRThreshold) && isShare(lumaNRStrength) &&
           within(meanRadius, nonLocalMeanRadius) && within(meanWeight, nonLocalMeanWeight);
}
bool QvxSuperResolutionVideoProcessor::isValid() const
{
    return within(qualityLevels, qualityLevel) && outputWidth > 0 && outputHeight > 0;
}
bool QvxVideoChromaKeyBGRMProcessor::isValid() const
{
    for (const float value : {minHue,
                              minSaturation,
                              minValue,
                              maxHue,
                              maxSaturation,
                              maxValue,
                              colorPressRed,
                              colorPressBlueGreen,
                              backgroundRemovalLevel,
                              shadowSmooth,
                              shadowStrength,
                              shadowColorBlend,
                              edgeLightness,
                              edgeErosion,
                              colorSaturation,
                              smokeSmooth,
                              shadowLayerLinePosition,
                              shadowStrength2,
                              shadowSmooth2,
                              shadowColorBlend2,
                              brillianceIntensity,
                              shadowLowerBound,
                              shadowUpperBound,
                              edgeProtectionStrength})
        if (!isShare(value)) return false;
    return within(edgeSmoothLevels, edgeSmoothLevel);
}

} // namespace Video
} // namespace QVXSDK::Source::Processor
