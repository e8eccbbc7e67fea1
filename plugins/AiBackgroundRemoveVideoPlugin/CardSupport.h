// Whether the graphics card is good enough for an outside engine. The built-in one runs on the processor.
#pragma once
#include <QRegularExpression>
#include <QVariantMap>

// `adapters` as IPluginInterface::checkDisplayCardSupport() gets it. The first RTX card counts.
inline bool canCardRemoveBackground(const QVariantMap& adapters)
{
    constexpr double MinMemoryGb = 7.5;
    constexpr int MinModel = 3060;
    const QStringList rtxCards =
        adapters["listDisplayCardName"].toStringList().filter("RTX", Qt::CaseInsensitive);
    const int model = QRegularExpression("\\b\\d{4}\\b").match(rtxCards.value(0)).captured().toInt();
    return adapters["bSupportRtx"].toBool() && adapters["nvidiaRamSizeGb"].toDouble() >= MinMemoryGb &&
           model >= MinModel;
}
