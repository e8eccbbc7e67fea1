// Font families as the user's language calls them.
#pragma once
#include <map>
#include <qvxsdk/Source/QvxTextParam.h>
#include <string>

namespace QVXSDK::Source {

// By the family's own name in UTF-8. Whoever lists the fonts fills it first, before anybody asks.
std::map<std::string, std::wstring>& localizedFamilies();

// From the map, else the family's own name.
void setLocalizedFamily(QvxTextFontInfo& font);

} // namespace QVXSDK::Source
