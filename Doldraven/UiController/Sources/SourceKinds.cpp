#include "Doldraven/UiController/Sources/SourceKinds.h"
#include "Doldraven/UiController/Sources/Forms/CameraForm.h"
#include "Doldraven/UiController/Sources/Forms/PictureForm.h"
#include "Doldraven/UiController/Sources/Forms/ScreenForm.h"
#include "Doldraven/UiController/Sources/Forms/ShareForm.h"
#include "Doldraven/UiController/Sources/Forms/TextForm.h"
#include "Doldraven/UiController/Sources/Forms/WindowForm.h"
#include "ui/Desktop.h"

namespace {

template <class Form>
SourceForm* create()
{
    return new Form;
}

template <class X11Form, ShareForm::Kind kind>
SourceForm* createForDesktop()
{
    if (Desktop::isWayland()) return new ShareForm(kind);
    return new X11Form;
}

constexpr SourceKind kinds[] = {
    {GRAPH_SOURCE_VIDEO_DEVICE, "LAB_SOURCE_KIND_CAMERA", "ic_camera", create<CameraForm>},
    {GRAPH_SOURCE_MONITOR, "LAB_SOURCE_KIND_SCREEN", "ic_screen",
     createForDesktop<ScreenForm, ShareForm::Kind::Screen>},
    {GRAPH_SOURCE_WINDOW, "LAB_SOURCE_KIND_WINDOW", "ic_window",
     createForDesktop<WindowForm, ShareForm::Kind::Window>},
    {GRAPH_SOURCE_IMAGE, "LAB_SOURCE_KIND_PICTURE", "ic_picture", create<PictureForm>},
    {GRAPH_SOURCE_TEXT, "LAB_SOURCE_KIND_TEXT", "ic_text", create<TextForm>},
};

constexpr bool hasEveryKind()
{
    for (int type = 0; type < 100; ++type)
        if (isVideoSource(GRAPH_SOURCE_TYPE(type)) &&
            std::ranges::find(kinds, GRAPH_SOURCE_TYPE(type), &SourceKind::type) == std::end(kinds))
            return false;
    return true;
}
static_assert(hasEveryKind(), "a kind of video source has no row above");

} // namespace

std::span<const SourceKind> sourceKinds()
{
    return kinds;
}

const SourceKind& sourceKind(GRAPH_SOURCE_TYPE type)
{
    for (const SourceKind& kind : kinds)
        if (kind.type == type) return kind;
    return kinds[0];
}
