#include "plugins/AiBackgroundRemoveVideoPlugin/MattingValues.h"

using namespace QVXSDK;

namespace {

using Matting::Group;
using Matting::Processor;

struct Row {
    EffectValue value;
    Group group = Group::None;
    void (*put)(Processor&, const QVariant&) = nullptr; // null for what the SDK does not get
};

template <auto Field>
void put(Processor& processor, const QVariant& value)
{
    processor.*Field = value.value<std::remove_reference_t<decltype(processor.*Field)>>();
}

template <auto Path>
void putPath(Processor& processor, const QVariant& value)
{
    (processor.*Path).setString(value.toString().toStdU16String().c_str());
}

template <auto Color, auto Channel>
void putColor(Processor& processor, const QVariant& value)
{
    processor.*Color.*Channel = value.toInt();
}

// A slider in thousandths of a fraction that the SDK expects, and for which it has the default.
template <auto Field>
Row fraction(const char* key, Group group, const char* labelId, const char* hintId, int max = 1000)
{
    return {{.key = key,
             .property = key,
             .initial = qRound(Processor().*Field * 1000),
             .max = double(max),
             .slider = {.labelId = labelId, .typed = true, .hintId = hintId}},
            group,
            [](Processor& processor, const QVariant& value) { processor.*Field = value.toFloat() / 1000; }};
}

template <auto Field>
Row limit(const char* key, double initial)
{
    return {{key, key, initial}, Group::Main, put<Field>};
}

template <auto Color, auto Channel>
Row channel(const char* key, Group group, const QVariant& initial)
{
    return {{key, key, initial, 0, 255}, group, putColor<Color, Channel>};
}

// Stored files depend on the spelling of the keys and on the types.
std::span<const Row> rows()
{
    using P = Processor;
    using enum Group;
    static const Row rows[] = {
        {{Matting::OnOff, Matting::OnOff, true}},
        {{Matting::Mode, Matting::Mode, 0}, None, put<&P::highPerformance>},
        {{Matting::ModeIsChosen, Matting::ModeIsChosen, false}},
        {{Matting::Denoise, "Denoise", 1, 0, 1, {.hintId = "LAB_DENOISE_I"}}},

        fraction<&P::backgroundRemovalLevel>("BackgroundRemovalLevel", Main, "LAB_BACKGROUND_REMOVAL_LEVEL",
                                             "LAB_BACKGROUND_REMOVAL_LEVEL_I", 150),
        fraction<&P::edgeErosion>("EdgeReduction", Main, "LAB_EDGE_ELIMINATION", "LAB_EDGE_ELIMINATION_I"),
        fraction<&P::edgeLightness>("EdgeLightness", Main, "LAB_EDGE_BRIGHT", "LAB_EDGE_BRIGHT_I"),
        {{"EdgeSmoothLevel",
          "EdgeSmoothLevel",
          P().edgeSmoothLevel,
          0,
          3,
          {.labelId = "LAB_FEATHERING", .typed = true, .hintId = "LAB_FEATHERING_I"}},
         Main,
         put<&P::edgeSmoothLevel>},
        fraction<&P::colorPressRed>("SpillBalanceRed", Main, "LAB_COLOR_PRESS_RED", "LAB_COLOR_PRESS_RED_I"),
        fraction<&P::colorSaturation>("ColorSaturation", Main, "LAB_COLOR_PRESS_GREEN",
                                      "LAB_COLOR_PRESS_GREEN_I"),
        fraction<&P::colorPressBlueGreen>("SpillBalanceBlue", Main, "LAB_COLOR_PRESS_BLUE",
                                          "LAB_COLOR_PRESS_BLUE_I"),
        fraction<&P::brillianceIntensity>("BrillianceIntensity", Main, "LAB_BRILLIANCE", "LAB_BRILLIANCE_I"),
        fraction<&P::shadowUpperBound>("ShadowUpperBound", Shadow, "LAB_ALPHA_UP", "LAB_ALPHA_UP_I"),
        fraction<&P::shadowLowerBound>("ShadowLowerBound", Shadow, "LAB_ALPHA_DOWN", "LAB_ALPHA_DOWN_I"),
        fraction<&P::edgeProtectionStrength>("EdgeProtectionStrength", Protection, "LAB_DEGREE", nullptr),
        fraction<&P::shadowColorBlend>("ShadowColorBlend", Shadow, "LAB_DEGREE", "LAB_DEGREE_I"),
        fraction<&P::shadowSmooth>("ShadowSoften", Shadow, "LAB_SHADOW_SOFTEN", "LAB_SHADOW_SOFTEN_I"),
        fraction<&P::shadowStrength>("ShadowStregth", Shadow, "LAB_SHADOW_INTENSITY", "LAB_TRANSPARENCY_I"),

        channel<&P::shadowColor, &QvxColor::mRed>("Shadow_R", Shadow, 200.0),
        channel<&P::shadowColor, &QvxColor::mGreen>("Shadow_G", Shadow, 200.0),
        channel<&P::shadowColor, &QvxColor::mBlue>("Shadow_B", Shadow, 200.0),
        channel<&P::edgeProtectionColor, &QvxColor::mRed>("ProtectColor_R", Protection, 200),
        channel<&P::edgeProtectionColor, &QvxColor::mGreen>("ProtectColor_G", Protection, 200),
        channel<&P::edgeProtectionColor, &QvxColor::mBlue>("ProtectColor_B", Protection, 200),

        // The range of colours to remove. The SDK always gets 1 for the upper saturation and value.
        limit<&P::minHue>("MinH", 0),
        limit<&P::minSaturation>("MinS", 0),
        limit<&P::minValue>("MinV", 0),
        limit<&P::maxHue>("MaxH", 1),
        {{"MaxS", "MaxS", 1.0}, Main},
        {{"MaxV", "MaxV", 1.0}, Main},

        {{Matting::Picture, Matting::Picture, QString()}, None, putPath<&P::auxiliaryPath>},
        {{Matting::Plate1, Matting::Plate1, QString()}, None, putPath<&P::originBackground1Path>},
        {{Matting::Plate2, Matting::Plate2, QString()}, None, putPath<&P::originBackground2Path>},
        {{"HueAdjust", "HueAdjust", 0}, None, put<&P::enableHueAdjustment>},
        {{"ShadowLayerLinePosition", "ShadowLayerLinePosition", 0}, Main}, // has no effect
    };
    return rows;
}

} // namespace

EffectTable Matting::table()
{
    static const std::vector<EffectValue> table = [] {
        std::vector<EffectValue> values;
        for (const Row& row : rows()) values.push_back(row.value);
        return values;
    }();
    return table;
}

Processor Matting::processorOf(const EffectValues& values)
{
    Processor processor;
    processor.background.mType = BACKGROUND_TRANSPARENT;
    for (const Row& row : rows())
        if (row.put) row.put(processor, values[row.value.key]);
    return processor;
}

QColor Matting::colorOf(const EffectValues& values, const ColorKeys& keys)
{
    return {values.integer(keys.red), values.integer(keys.green), values.integer(keys.blue)};
}

Matting::Changes Matting::toChanges(const ColorKeys& keys, const QColor& color)
{
    return {{keys.red, color.red()}, {keys.green, color.green()}, {keys.blue, color.blue()}};
}

Matting::Changes Matting::defaultsOf(Group group)
{
    Changes changes;
    for (const Row& row : rows())
        if (row.group == group) changes.append({row.value.key, row.value.initial});
    return changes;
}
