#include "qvxsdk/Source/Text/Fonts.h"
#include "platform/text/text.h"
#include "qvxsdk/Source/Text/FontCache.h"
#include "qvxsdk/Source/Text/FontNames.h"
#include <algorithm>
#include <cstring>
#include <fontconfig/fontconfig.h>
#include <map>
#include <pango/pangocairo.h>
#include <string>
#include <vector>

namespace QVXSDK::Source {
namespace {

// Written by buildFontList alone, before anybody reads them.
std::vector<QvxTextFontInfo> fonts;
std::map<std::pair<std::string, std::string>, Font> faces; // by family and face

// The locale "de_CH.UTF-8" is the language "de-ch" in a font.
std::vector<std::string> userLanguages()
{
    std::vector<std::string> languages;
    for (const char* const* name = g_get_language_names(); *name; ++name) {
        std::string language = *name;
        for (char& c : language) c = c == '_' ? '-' : g_ascii_tolower(c);
        languages.push_back(std::move(language));
    }
    return languages;
}

const char* valueOf(const FcPattern* font, const char* object, int index)
{
    FcChar8* text = nullptr;
    return FcPatternGetString(font, object, index, &text) == FcResultMatch
               ? reinterpret_cast<const char*>(text)
               : nullptr;
}

void readLocalizedNames()
{
    const std::vector<std::string> languages = userLanguages();
    auto& names = localizedFamilies();
    names.clear();
    FcPattern* const all = FcPatternCreate();
    FcObjectSet* const wanted = FcObjectSetBuild(FC_FAMILY, FC_FAMILYLANG, nullptr);
    FcFontSet* const found = FcFontList(nullptr, all, wanted);
    for (int i = 0; found && i < found->nfont; ++i) {
        const FcPattern* const font = found->fonts[i];
        if (!valueOf(font, FC_FAMILY, 1)) continue; // not localised
        const auto nameIn = [&](const std::string& language) -> const char* {
            for (int n = 0; const char* const of = valueOf(font, FC_FAMILYLANG, n); ++n)
                if (language == of) return valueOf(font, FC_FAMILY, n);
            return nullptr;
        };
        for (const std::string& language : languages) {
            const char* const name = nameIn(language);
            if (!name) continue;
            names[valueOf(font, FC_FAMILY, 0)] = vc::text::toWide(name);
            break;
        }
    }
    if (found) FcFontSetDestroy(found);
    FcObjectSetDestroy(wanted);
    FcPatternDestroy(all);
}

QvxTextFontInfo describe(PangoFontFamily* family)
{
    QvxTextFontInfo font;
    const char* const name = pango_font_family_get_name(family);
    font.mFamily.setString(name);
    setLocalizedFamily(font);
    PangoFontFace** list = nullptr;
    int count = 0;
    pango_font_family_list_faces(family, &list, &count);
    for (int i = 0; i < count; ++i) {
        const char* const face = pango_font_face_get_face_name(list[i]);
        if (!face) continue;
        QvxString text;
        text.setString(face);
        font.mFaces.pushBack(text);
        faces[{name, face}].reset(pango_font_face_describe(list[i]));
    }
    g_free(list);
    return font;
}

} // namespace

void buildFontList()
{
    readLocalizedNames();
    fonts.clear();
    PangoFontFamily** families = nullptr;
    int count = 0;
    pango_font_map_list_families(pango_cairo_font_map_get_default(), &families, &count);
    for (int i = 0; i < count; ++i)
        if (*pango_font_family_get_name(families[i])) fonts.push_back(describe(families[i]));
    g_free(families);
    std::sort(fonts.begin(), fonts.end(), [](const QvxTextFontInfo& a, const QvxTextFontInfo& b) {
        return std::strcmp(a.mFamily.getString(), b.mFamily.getString()) < 0;
    });
}

void releaseSourceCaches()
{
    faces.clear();
}

QvxList<QvxTextFontInfo> QvxTextFontInfo::getFonts()
{
    QvxList<QvxTextFontInfo> list;
    for (const QvxTextFontInfo& font : fonts) list.pushBack(font);
    return list;
}

// A listed face is sized in points; one that is only described, in pixels.
Font findFont(const QvxTextParam& text)
{
    const std::string families = std::string(text.mFontFamily.getString()) + ",Sans";
    const std::string style = text.mFontStyle.getString();
    if (const auto face = faces.find({text.mFontFamily.getString(), style}); face != faces.end()) {
        Font font(pango_font_description_copy(face->second.get()));
        pango_font_description_set_family(font.get(), families.c_str());
        pango_font_description_set_size(font.get(), text.mFontSize * PANGO_SCALE);
        return font;
    }
    return Font(pango_font_description_from_string(
        (families + (style.empty() ? "" : " " + style) + " " + std::to_string(text.mFontSize) + "px")
            .c_str()));
}

} // namespace QVXSDK::Source
