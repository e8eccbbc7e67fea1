// The video effects of a source. Each is a plain value: its kind and its settings.
#pragma once
#include <qvxsdk/QvxBackground.h>
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Source::Processor {

enum QvxVideoProcessorType : int {
    FACE_STICKER = 1,
    CHROMA_KEY_BGRM = 2, // chroma key or background removal
    PERSPECTIVE_TRANSFORM = 6,
    NL2DNR = 19, // spatial noise reduction
    ATANR = 20,  // temporal noise reduction
    SUPER_RESOLUTION = 21,
    BLUR = 22,
};

class QVXSDK_API QvxVideoProcessor {
public:
    QvxVideoProcessor(const QvxVideoProcessor&) = default;
    virtual ~QvxVideoProcessor();
    virtual bool isValid() const = 0;

    QvxVideoProcessorType type; // of the kind; assignment never changes it

protected:
    explicit QvxVideoProcessor(const QvxVideoProcessorType& type) : type(type) {}
    QvxVideoProcessor& operator=(const QvxVideoProcessor&) { return *this; }
};

namespace Video {

class QVXSDK_API QvxVideoFaceStickerProcessor : public QvxVideoProcessor {
public:
    QvxVideoFaceStickerProcessor() : QvxVideoProcessor(FACE_STICKER) {}
    bool isValid() const override; // the file can be read

    QvxU16String stickerFile;
};

class QVXSDK_API QvxVideoATANRProcessor : public QvxVideoProcessor {
public:
    QvxVideoATANRProcessor() : QvxVideoProcessor(ATANR) {}
    bool isValid() const override;
};

class QVXSDK_API QvxVideoNL2DNRProcessor : public QvxVideoProcessor {
public:
    QvxVideoNL2DNRProcessor() : QvxVideoProcessor(NL2DNR) {}
    bool isValid() const override;
    static void getSharpnessStrengthRange(QvxSettingRange<float>& range);
    static void getLumaNRThresholdRange(QvxSettingRange<float>& range);
    static void getLumaNRStrengthRange(QvxSettingRange<float>& range);
    static void getNonLocalMeanRadiusRange(QvxSettingRange<int>& range);
    static void getNonLocalMeanWeightRange(QvxSettingRange<float>& range);

    float sharpnessStrength = 0.25f;
    float lumaNRThreshold = 0.8f;
    float lumaNRStrength = 0.4f;
    int nonLocalMeanRadius = 5;
    float nonLocalMeanWeight = 0.1f;
};

class QVXSDK_API QvxVideoBlurProcessor : public QvxVideoProcessor {
public:
    QvxVideoBlurProcessor() : QvxVideoProcessor(BLUR) {}
    bool isValid() const override;
    static void getStrengthRange(QvxSettingRange<float>& range);

    float strength = 0.0f;
};

class QVXSDK_API QvxSuperResolutionVideoProcessor : public QvxVideoProcessor {
public:
    QvxSuperResolutionVideoProcessor() : QvxVideoProcessor(SUPER_RESOLUTION) {}
    bool isValid() const override; // only once the output size is set
    static void getQualityLevelRange(QvxSettingRange<int>& range);

    int qualityLevel = 1;
    int outputWidth = 0;
    int outputHeight = 0;
};

// Maps the corners of sourceRect onto four points.
class QVXSDK_API QvxVideoPerspectiveTransformProcessor : public QvxVideoProcessor {
public:
    struct Point {
        int x = 0;
        int y = 0;
    };
    struct Rect {
        int x = 0;
        int y = 0;
        int width = 0;
        int height = 0;
    };

    QvxVideoPerspectiveTransformProcessor() : QvxVideoProcessor(PERSPECTIVE_TRANSFORM) {}
    bool isValid() const override;

    Point topLeft;
    Point topRight;
    Point bottomLeft;
    Point bottomRight;
    Rect sourceRect;
};

class QVXSDK_API QvxVideoChromaKeyBGRMProcessor : public QvxVideoProcessor {
public:
    QvxVideoChromaKeyBGRMProcessor() : QvxVideoProcessor(CHROMA_KEY_BGRM) {}
    bool isValid() const override;

    // 0 to 1 but for the edge smoothing, 0 to 3.
    static void getMinHueRange(QvxSettingRange<float>& range);
    static void getMinSaturationRange(QvxSettingRange<float>& range);
    static void getMinValueRange(QvxSettingRange<float>& range);
    static void getMaxHueRange(QvxSettingRange<float>& range);
    static void getMaxSaturationRange(QvxSettingRange<float>& range);
    static void getMaxValueRange(QvxSettingRange<float>& range);
    static void getColorPressRedRange(QvxSettingRange<float>& range);
    static void getColorPressBlueGreenRange(QvxSettingRange<float>& range);
    static void getBackgroundRemovalLevelRange(QvxSettingRange<float>& range);
    static void getShadowSmoothRange(QvxSettingRange<float>& range);
    static void getShadowStrengthRange(QvxSettingRange<float>& range);
    static void getShadowColorBlendRange(QvxSettingRange<float>& range);
    static void getEdgeLightnessRange(QvxSettingRange<float>& range);
    static void getEdgeErosionRange(QvxSettingRange<float>& range);
    static void getColorSaturationRange(QvxSettingRange<float>& range);
    static void getSmokeSmoothRange(QvxSettingRange<float>& range);
    static void getShadowLayerLinePositionRange(QvxSettingRange<float>& range);
    static void getBrillianceIntensityRange(QvxSettingRange<float>& range);
    static void getShadowLowerBoundRange(QvxSettingRange<float>& range);
    static void getShadowUpperBoundRange(QvxSettingRange<float>& range);
    static void getEdgeProtectionStrengthRange(QvxSettingRange<float>& range);
    static void getEdgeSmoothLevelRange(QvxSettingRange<int>& range);

    QvxU16String auxiliaryPath; // carried for the caller
    QvxU16String originBackground1Path;
    QvxU16String originBackground2Path;
    QvxBackground background;
    float minHue = 0.0f;
    float minSaturation = 0.0f;
    float minValue = 0.0f;
    float maxHue = 1.0f;
    float maxSaturation = 1.0f;
    float maxValue = 1.0f;
    float colorPressRed = 0.0f;
    float colorPressBlueGreen = 0.7f;
    float backgroundRemovalLevel = 0.04f;
    float shadowSmooth = 0.6f;
    float shadowStrength = 0.8f;
    float shadowColorBlend = 0.0f;
    QvxColor shadowColor{216, 203, 188, 255};
    float edgeLightness = 0.3f;
    float edgeErosion = 0.85f;
    int edgeSmoothLevel = 1;
    float colorSaturation = 1.0f;
    bool blueScreen = false;
    float smokeSmooth = 0.0f;
    bool highPerformance = false;
    int shadowLayerType = 0; // 0, 1 or 2
    float shadowLayerLinePosition = 0.5f;
    float shadowStrength2 = 0.0f;
    float shadowSmooth2 = 0.0f;
    float shadowColorBlend2 = 0.0f;
    QvxColor shadowColor2{216, 203, 188, 255};
    float brillianceIntensity = 0.5f;
    bool enableHueAdjustment = false;
    float shadowLowerBound = 0.2f;
    float shadowUpperBound = 0.8f;
    float edgeProtectionStrength = 0.0f;
    QvxColor edgeProtectionColor{0, 0, 0, 255};
    bool useForegroundMask = false;
    QvxImage foregroundMask;
    // For switching the key on: frames are transparent until the first one is keyed, instead of unchanged. A
    // source that starts with the key on always hides them.
    bool hideUnkeyed = false;
};

} // namespace Video
} // namespace QVXSDK::Source::Processor
