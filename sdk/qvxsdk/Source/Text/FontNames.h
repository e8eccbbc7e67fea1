// Localised names of font families.
#pragma once
#include <map>
#include <qvxsdk/Source/QvxTextParam.h>
#include <string>

namespace QVXSDK::Source {

// Keyed by the family's own name in UTF-8. Filled while the fonts are listed, before any lookup.
std::map<std::string, std::wstring>& localizedFamilies();

// From the map, else the family's own name.
void setLocalizedFamily(QvxTextFontInfo& font);

} // namespace QVXSDK::Source
