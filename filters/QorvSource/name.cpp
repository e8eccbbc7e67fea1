#include "name.h"
#include "filters/virtualcamera.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include <fstream>
#include <map>
#include <optional>

namespace vc::virtualcamera {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr char nameFile[] = "VCVirtualCamInfo.ini";
constexpr char hostChannel[] = "VireocastCameraHost";
constexpr char16_t byteOrderMark = 0xfeff;

bool isClassId(std::string_view text)
{
    return std::ranges::equal(
        text, std::string_view("{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}"),
        [](unsigned char c, char shape) { return shape == 'x' ? std::isxdigit(c) : c == shape; });
}

bool isValidName(std::string_view name)
{
    const std::u16string units = text::toUtf16(name);
    const auto isControl = [](char16_t c) { return c < 0x20 || (c >= 0x7f && c < 0xa0); };
    return name.find_first_not_of(' ') != name.npos && units.size() <= 259 &&
           std::ranges::none_of(units, isControl);
}

// Goes before the file in the program folder.
fs::path userFile()
{
    return paths::config() / nameFile;
}

std::optional<std::string> readName(const fs::path& path)
{
    std::u16string units(4096, 0);
    std::ifstream file(path, std::ios::binary);
    units.resize(file.read(reinterpret_cast<char*>(units.data()), long(units.size()) * 2).gcount() / 2);
    if (!units.starts_with(byteOrderMark)) return {};

    std::map<std::string, std::string> values;
    bool inSection = false;
    for (const std::string& line : text::split(text::toUtf8(units.substr(1)), "\n")) {
        if (line.starts_with('['))
            inSection = text::trimmed(line) == "[Vireocast]";
        else if (const size_t equals = line.find('='); inSection && equals != line.npos)
            values.emplace(text::trimmed(std::string_view(line).substr(0, equals)),
                           text::trimmed(std::string_view(line).substr(equals + 1)));
    }
    const std::string& name = values["TempFilterName"];
    if (!isClassId(values["TempClsid"]) || !isValidName(name)) return {};
    return name;
}

bool writeName(const fs::path& path, std::string_view name)
{
    const std::u16string units =
        byteOrderMark + text::toUtf16("[Vireocast]\r\n"
                                      "TempClsid = {def9e0d9-f2de-4078-a7b0-b24e36dd8cde}\r\n"
                                      "TempFilterName = " +
                                      std::string(name) + "\r\n");
    const files::FolderLock lock(path.parent_path());
    // Other users of this computer read it, too.
    return files::replace(path, {reinterpret_cast<const char*>(units.data()), units.size() * 2}, 0644);
}

struct Requests {
    std::atomic<uint32_t> made, served;
};

Requests& requestsIn(const Channel& channel)
{
    return *reinterpret_cast<Requests*>(channel.bytes().data());
}

} // namespace

std::string displayName(const fs::path& programFolder)
{
    if (const auto name = readName(userFile())) return *name;
    return readName(programFolder / "Filters" / nameFile).value_or(cameraId);
}

bool storeDisplayName(const fs::path& programFolder, std::string_view name)
{
    const fs::path filters = programFolder / "Filters";
    std::error_code ignored;
    if (!isValidName(name) || !fs::is_directory(filters, ignored)) return false;
    if (!writeName(filters / nameFile, name)) return writeName(userFile(), name);
    fs::remove(userFile(), ignored);
    return true;
}

HostRegistration::HostRegistration() : channel_(Channel::own(hostChannel, sizeof(Requests))) {}

void HostRegistration::serve(const std::function<bool()>& reload)
{
    Requests& requests = requestsIn(channel_);
    const uint32_t made = requests.made;
    if (made == requests.served || !reload()) return;
    requests.served = made;
    channel_.signal();
}

bool HostRegistration::requestReload()
{
    const Channel channel = Channel::join(hostChannel);
    if (!channel.hasOwner()) return true;
    if (channel.bytes().size() < sizeof(Requests)) return false;
    Requests& requests = requestsIn(channel);
    const uint32_t request = ++requests.made;
    for (;;) {
        const uint32_t signals = channel.signalCount();
        if (int32_t(requests.served - request) >= 0) return true;
        if (!channel.wait(signals, 5s)) return !channel.hasOwner();
    }
}

} // namespace vc::virtualcamera
