// The settings of the chroma key. The layout is fixed. Colours, hues and strengths run from 0 to 1, flags are
// 0 or 1, and no field is checked.
#pragma once

struct ColorProtectionConfig {
    int enable = 0;
    float strength = 0.5f;
    float red = 0, green = 0, blue = 0; // the protected colour
    int enableTargetColor = 0;          // recolours protected pixels towards the target
    float targetRed = 0, targetGreen = 0, targetBlue = 0;
    int useTargetColorOnly = 0;   // recolours without first restoring the frame's colour
    int preserveTransparency = 1; // 0 makes protected pixels opaque
    float padding3 = 0;
};

struct ChromaKeyProcessorConfig {
    float shadowStrength = 0.8f; // how much of a shadow on the screen is kept
    int edgeSmoothLevel = 1;     // the radius of the final smoothing, 0 to 3
    // Only pixels where the plate's colour lies in this HSV box are keyed.
    float minH = 0, minS = 0, minV = 0;
    float maxH = 1, maxS = 1, maxV = 1;
    float colorPressRed = 0;             // spill suppression on a screen that leans to yellow
    float backgroundRemoveLevel = 0.04f; // the difference from the plate that still counts as screen
    float colorPressBlueGreen = 0.7f;    // spill suppression on a screen that leans to cyan
    float shadowSmooth = 0.6f;
    float shadowColorBlend = 0; // the amount of the tint that follows
    float shadowColorBlendRed = 217 / 256.f, shadowColorBlendGreen = 204 / 256.f,
          shadowColorBlendBlue = 189 / 256.f;
    float edgeLightness = 0.3f;
    float edgeErosion = 0.85f; // 0 fills holes; erosion begins above 0.5
    float colorSaturation = 1; // how much of the lightness that spill suppression took is given back
    int isBlueScreen = 0;
    float smokeSmooth = 0;       // keeps a slightly paler screen as translucent white
    int highPerformanceMode = 0; // runs only the first and the main pass
    int enableDynamicProtection = 0;
    float dynamicProtectionStrength = 1;
    ColorProtectionConfig colorProtectionConfig[5]; // each applies within the region of the same index
    float dynamicProtectionEdgeInhibition = 0.5f;
    int enableStaticProtection = 0;
    // With type 1 (a horizontal line) or 2 (a vertical one), the second shadow values apply beyond the line.
    int shadowLayerType = 0;
    float shadowLayerLinePosition = 0.5f;
    float shadowStrength2 = 0, shadowSmooth2 = 0, shadowColorBlend2 = 0;
    float shadowColorBlendRed2 = 217 / 256.f, shadowColorBlendGreen2 = 204 / 256.f,
          shadowColorBlendBlue2 = 189 / 256.f;
    float brillianceIntensity = 0.5f; // the grading of what is kept
    int enableHueAdjustment = 0;      // compares a hue-corrected frame with the adjustment picture
    float shadowLowerBound = 0.2f, shadowUpperBound = 0.8f;
    int alphaDebugMode = 0;           // shows the matte in grey
    float edgeProtectionStrength = 0; // spares edges of the colour that follows from erosion
    float edgeProtectionColorRed = 0, edgeProtectionColorGreen = 0, edgeProtectionColorBlue = 0;
};
static_assert(sizeof(ChromaKeyProcessorConfig) == 412);
