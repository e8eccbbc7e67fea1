/*
qvxd3d11vsr scales video to "output-width" by "output-height" and sharpens its edges by "quality-level". If
either size is 0, the frames keep their size.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! \
        qvxd3d11vsr output-width=960 output-height=720 quality-level=3 ! d3d11videosink
*/
#include "gst-plugins/src/videocommon/element.h"
#include "video/upscale/upscale.h"
using namespace vc::video;

static const Property properties[] = {
    {Label("quality-level", "Quality Level", "VSR quality level (1..4)"), Property::natural, 1, G_MAXUINT, 1,
     Property::readWrite},
    // Only stored: it governs a change of the graphics device, and there is none.
    {Label("enable-vsr", "Enable VSR", "Enable RTX Video VSR"), Property::flag, 0, 1, 1, Property::readWrite},
    {Label("output-width", "Output Width", "Output width for super resolution (0 = same as input)"),
     Property::natural, 0, G_MAXUINT, 0, Property::readWrite},
    {Label("output-height", "Output Height", "Output height for super resolution (0 = same as input)"),
     Property::natural, 0, G_MAXUINT, 0, Property::readWrite},
};

class SuperResolution : public Effect {
public:
    Size outputSize(const Settings& settings) const override
    {
        const auto side = [&](const char* name) {
            return int(std::min<double>(settings.number(name), G_MAXINT));
        };
        return {side("output-width"), side("output-height")};
    }

    void update(const Settings& settings) override { quality_ = unsigned(settings.number("quality-level")); }

    void process(const Frame& in, const Frame& out, GstBuffer*) override
    {
        upscaler_.scale(in, out, quality_);
    }

private:
    Upscaler upscaler_;
    unsigned quality_ = 1;
};

static const Description element = {"qvxd3d11vsr",        "GstQvxD3D11VSR", "QvxD3D11VSR",
                                    "RTX VSR using DX11", properties,       make<SuperResolution>};

VC_ELEMENT_PLUGIN(qvxd3d11vsr, "Quorvane D3D11 VSR", element)
