/*
qvxd3d11keystone corrects perspective. The matrix "m00" to "m22" in "uniforms" maps each point of the output
to the point of the input that is shown there, in a frame of "width" by "height". Points outside the input,
and all points until "uniforms" is set, are transparent black.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! \
        qvxd3d11keystone uniforms="u,width=1,height=1,m00=1,m11=1,m21=-0.3,m22=1" ! d3d11videosink
*/
#include "gst-plugins/src/videocommon/element.h"
#include "video/warp/warp.h"
using namespace vc::video;

static const Property properties[] = {
    {Label("uniforms", "Keystone correction uniform", "Keystone correction Uniform"), Property::structure},
};

class Keystone : public Effect {
public:
    void update(const Settings& settings) override
    {
        perspective_ = {settings.field("uniforms", "width"), settings.field("uniforms", "height")};
        for (int i = 0; i < 9; ++i) {
            const char name[] = {'m', char('0' + i / 3), char('0' + i % 3), 0};
            perspective_.matrix[i] = settings.field("uniforms", name);
        }
    }

    void process(const Frame& in, const Frame& out, GstBuffer*) override { warp(in, out, perspective_); }

private:
    Perspective perspective_;
};

static const Description element = {"qvxd3d11keystone", "GstQvxD3D11Keystone",
                                    "QvxD3D11Keystone", "D3D11 Keystone correction",
                                    properties,         make<Keystone>};

VC_ELEMENT_PLUGIN(qvxd3d11keystone, "Quorvane D3D11 Keystone", element)
