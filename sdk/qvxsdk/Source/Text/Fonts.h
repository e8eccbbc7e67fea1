// The fonts that texts are drawn with, listed once at the SDK's start.
#pragma once
#include <memory>
#include <pango/pango.h>
#include <qvxsdk/Source/QvxTextParam.h>

namespace QVXSDK::Source {

struct FreeFont {
    void operator()(PangoFontDescription* font) const { pango_font_description_free(font); }
};
using Font = std::unique_ptr<PangoFontDescription, FreeFont>;

// Sans is the fallback for missing characters and families.
Font findFont(const QvxTextParam& text);

} // namespace QVXSDK::Source
