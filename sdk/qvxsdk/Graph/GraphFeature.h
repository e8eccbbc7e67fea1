// Rules about a graph's feature and parameters. The validations log the reason for a refusal.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/Graph/QvxGraphParam.h>

namespace QVXSDK::Graph {

bool hasVideoMixer(const QvxGraphFeature& feature);      // a standing mixer, which runs without sources too
bool isPassThroughMixer(const QvxGraphFeature& feature); // a mixer that is created for the single source
bool hasAudioMixer(const QvxGraphFeature& feature);

bool isGraphFeatureValid(const QvxGraphFeature& feature);
bool isHDRPropertyValid(const HDR::QvxHDRToneMapping& toneMapping);
bool isVideoMixerParamValid(const Mixer::QvxVideoMixerParam& param);
bool isAudioMixerParamValid(const Mixer::QvxAudioMixerParam& param);
bool isVideoOverlayInfoValid(const Mixer::QvxVideoOverlayInfo& overlay);

// Does nothing unless the feature enables HDR.
void addHDRMetadataToCaps(const QvxGraphFeature& feature, GstCaps* caps);

} // namespace QVXSDK::Graph
