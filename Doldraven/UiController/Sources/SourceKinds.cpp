#include "Doldraven/UiController/Sources/SourceKinds.h"
#include "Doldraven/UiController/Sources/Forms/CameraForm.h"
#include "Doldraven/UiController/Sources/Forms/PictureForm.h"
#include "Doldraven/UiController/Sources/Forms/ScreenForm.h"
#include "Doldraven/UiController/Sources/Forms/TextForm.h"
#include "Doldraven/UiController/Sources/Forms/WindowForm.h"

namespace {

template <class Form>
SourceForm* create()
{
    return new Form;
}

constexpr SourceKind kinds[] = {
    {GRAPH_SOURCE_VIDEO_DEVICE, "LAB_SOURCE_KIND_CAMERA", "iconCamera", create<CameraForm>},
    {GRAPH_SOURCE_MONITOR, "LAB_SOURCE_KIND_SCREEN", "iconScreen", create<ScreenForm>},
    {GRAPH_SOURCE_WINDOW, "LAB_SOURCE_KIND_WINDOW", "iconWindow", create<WindowForm>},
    {GRAPH_SOURCE_IMAGE, "LAB_SOURCE_KIND_PICTURE", "iconPicture", create<PictureForm>},
    {GRAPH_SOURCE_TEXT, "LAB_SOURCE_KIND_TEXT", "iconText", create<TextForm>},
};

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
