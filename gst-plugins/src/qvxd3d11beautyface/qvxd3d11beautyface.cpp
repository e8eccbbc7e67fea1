// Smooths and brightens skin, and draws stickers: on the faces that qvxfacelandmark reports, or at fixed
// places. "complete-effect" is emitted on the streaming thread, with no lock held, when a sticker has ended.
/*
    gst-launch-1.0 filesrc location=face.png ! pngdec ! videoconvert ! d3d11upload ! qvxd3d11beautyface \
        enable-beauty-face=true soften-skin=80 ! fakesink
*/
#include "gst-plugins/src/videocommon/element.h"
#include "platform/rows/rows.h"
#include "stickerlist.h"
#include "video/skin/skin.h"
#include <algorithm>
#include <cstring>
#include <gst/video/gstvideofilter.h>

namespace {

using namespace vc::video;

constexpr int maxFaces = 5;

constexpr Property properties[] = {
    {Label("enable-beauty-face", "Enable beauty face", "Enable beauty face function"), Property::flag, 0, 1,
     0, Property::readWrite},
    {Label("soften-skin", "Soften Skin Level",
           "Specify the level of soften skinThe value 0 for no softening, 100 for maximum"),
     Property::integer, 0, 100, 50, Property::readWrite},
    {Label("skin-alpha", "Skin Color Level",
           "Specify the alpha level of skin color. The value 0 for no changing skin color , 100 for maximum"),
     Property::integer, 0, 100, 45, Property::readWrite},
    {Label("res-folder", "Face Landmark module file", "Face Landmark module file folder path"),
     Property::text, 0, 0, 0, Property::readWrite},
    {Label("effect-cfg", "Effect Configuration", "Effect Configuration"), Property::structure},
    {Label("remove-effect", "Remove effect", "Removing effect by effect id.The Effect ID"), Property::integer,
     G_MININT, G_MAXINT},
    {Label("face-landmark-info", "Face landmark information", "Face landmark information"),
     Property::structure},
    {Label("rotate-90-270", "Rotate 90 or 270 degree", "Rotate 90 or 270 degree"), Property::flag},
};

// The latest faces. They are accepted only while the element is started.
class FaceStore {
public:
    void setOpen(bool open)
    {
        const std::lock_guard lock(mutex_);
        open_ = open;
        faces_.clear();
    }
    // The records behind "info" are valid only during this call.
    void set(const GstStructure* info)
    {
        int count = 0;
        void* records = nullptr;
        gst_structure_get(info, "number", G_TYPE_INT, &count, "info", G_TYPE_POINTER, &records, nullptr);
        const auto* const first = static_cast<const FaceRecord*>(records);
        const std::lock_guard lock(mutex_);
        if (open_) faces_.assign(first, first + (first ? std::clamp(count, 0, maxFaces) : 0));
    }
    std::vector<FaceRecord> get() const
    {
        const std::lock_guard lock(mutex_);
        return faces_;
    }

private:
    mutable std::mutex mutex_;
    bool open_ = false;
    std::vector<FaceRecord> faces_;
};

double secondsOf(GstBuffer* buffer)
{
    const GstClockTime time =
        GST_BUFFER_PTS_IS_VALID(buffer) ? GST_BUFFER_PTS(buffer) : GST_BUFFER_DTS(buffer);
    return GST_CLOCK_TIME_IS_VALID(time) ? double(time) / GST_SECOND : double(g_get_monotonic_time()) / 1e6;
}

class BeautyFace : public Effect {
public:
    explicit BeautyFace(GstElement* element) : element_(element) {}

    void assigned(std::string_view name, const Settings& settings) override
    {
        if (name == "remove-effect") stickers_.remove(int(settings.number(name)));
        if (name == "effect-cfg" && settings.structure(name)) stickers_.add(settings.structure(name));
        if (name == "face-landmark-info" && settings.structure(name)) faces_.set(settings.structure(name));
    }

    void start() override { faces_.setOpen(true); }
    void stop() override
    {
        faces_.setOpen(false);
        stickers_.clear();
        skin_ = {};
    }

    void update(const Settings& settings) override
    {
        const bool enabled = settings.number("enable-beauty-face");
        soften_ = enabled ? int(settings.number("soften-skin")) : 0;
        brighten_ = enabled ? int(settings.number("skin-alpha")) : 0;
        sideways_ = settings.number("rotate-90-270");
    }

    void process(const Frame& in, const Frame& out, GstBuffer* buffer) override
    {
        if (soften_ || brighten_)
            skin_.apply(in, out, soften_, brighten_);
        else
            vc::rows::run(in.height, 64, [&](int first, int end) {
                for (int y = first; y < end; ++y) std::memcpy(out.row(y), in.row(y), size_t(in.width) * 4);
            });

        const std::vector<FaceRecord> faces = faces_.get();
        Scene scene{.seconds = secondsOf(buffer), .sideways = sideways_, .faces = faces};
        if (const GstVideoInfo& info = GST_VIDEO_FILTER(element_)->out_info; info.fps_n > 0)
            scene.frameRate = double(info.fps_n) / info.fps_d;
        for (const auto& sticker : stickers_.snapshot())
            for (int completions = sticker->draw(out, scene); completions > 0; --completions)
                g_signal_emit_by_name(element_, "complete-effect", sticker->id());
    }

private:
    GstElement* const element_;
    FaceStore faces_;
    StickerList stickers_;
    SkinFilter skin_;
    int soften_ = 0, brighten_ = 0;
    bool sideways_ = false;
};

void addSignals(GType type)
{
    g_signal_new("complete-effect", type, G_SIGNAL_RUN_LAST, 0, nullptr, nullptr, nullptr, G_TYPE_NONE, 1,
                 G_TYPE_INT);
}

constexpr Description description{.factory = "qvxd3d11beautyface",
                                  .typeName = "GstQvxD3D11Beautyface",
                                  .longName = "QvxD3D11Beautyface",
                                  .description = "D3D11 Beauty face",
                                  .properties = properties,
                                  .create = make<BeautyFace>,
                                  .addSignals = addSignals};

} // namespace

VC_ELEMENT_PLUGIN(qvxd3d11beautyface, "Quorvane D3D11 Beautyface", description)
