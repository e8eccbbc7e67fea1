#include "qvxsdk/Source/Text/FontNames.h"
#include "platform/text/text.h"

namespace QVXSDK::Source {

std::map<std::string, std::wstring>& localizedFamilies()
{
    static std::map<std::string, std::wstring> names;
    return names;
}

void setLocalizedFamily(QvxTextFontInfo& font)
{
    const std::string family = font.mFamily.getString();
    const auto known = localizedFamilies().find(family);
    const std::wstring name = known == localizedFamilies().end() ? vc::text::toWide(family) : known->second;
    font.mLocalizedFamily.setString(name.c_str());
}

} // namespace QVXSDK::Source
