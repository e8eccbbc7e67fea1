/*
qvxd3d11nr reduces noise within each frame by averaging similar pixels nearby, and then sharpens the edges.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11nr non-local-mean-weight=0.5 ! d3d11videosink
*/
#include "gst-plugins/src/videocommon/element.h"
#include "video/denoise/denoise.h"
using namespace vc::video;

static const Property properties[] = {
    {Label("sharpness-strength", "sharpness strength", "sharpness strength"), Property::real, 0, 1, 0.25},
    {Label("luma-nr-threshold", "luma nr threshold", "luma nr threshold"), Property::real, 0, 1, 0.8},
    {Label("luma-nr-strength", "luma nr strength", "luma nr strength"), Property::real, 0, 1, 0.4},
    {Label("non-local-mean-radius", "non local mean radius", "non local mean radius"), Property::integer, 0,
     11, 5},
    {Label("non-local-mean-weight", "non local mean weight", "non local mean weight"), Property::real, 0, 30,
     0.1},
};

class SpatialDenoise : public Effect {
public:
    void update(const Settings& settings) override
    {
        values_ = {.sharpness = float(settings.number("sharpness-strength")),
                   .lumaThreshold = float(settings.number("luma-nr-threshold")),
                   .lumaStrength = float(settings.number("luma-nr-strength")),
                   .radius = int(settings.number("non-local-mean-radius")),
                   .weight = float(settings.number("non-local-mean-weight"))};
    }

    void process(const Frame& in, const Frame& out, GstBuffer*) override { denoise(in, out, values_); }

private:
    SpatialSettings values_;
};

static const Description element = {"qvxd3d11nr", "GstQvxD3D11NR", "QvxD3D11NR",
                                    "NR",         properties,      make<SpatialDenoise>};

VC_ELEMENT_PLUGIN(qvxd3d11nr, "Quorvane D3D11 Denoise", element)
