#include "platform/products/products.h"
#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <set>

using namespace vc::products;

TEST(Products, AreFoundByAnyOfTheirIds)
{
    const Product* box = ofPath("\\\\?\\USB#VID_3A9F&PID_6D12#SER1#/dev/video0");
    ASSERT_TRUE(box);
    EXPECT_EQ(box->model, TK690);
    EXPECT_EQ(box->part, "2_1");
    EXPECT_EQ(ofPath(box->key()), box);

    const Product* card = findUsb(0x3A9F, 0x2364);
    ASSERT_TRUE(card);
    EXPECT_EQ(card, ofPath("usb#vid_3a9f&pid_4d21#"));
    EXPECT_TRUE(card->can(Capability::supports4K144));
    EXPECT_FALSE(card->can(Capability::supportsRecording));

    const Product* pci = findPci(0x1C7F, 0x0054, 0x57001C7F);
    ASSERT_TRUE(pci);
    EXPECT_EQ(pci->model, 20);
    EXPECT_EQ(ofPath(pci->key()), pci);

    for (const char* other :
         {"", "vid_3a9f", "usb#vid_1234&pid_6d12#", "vid_3a9f&pid_0000", "vid_3a9f&pid_zz"})
        EXPECT_FALSE(ofPath(other)) << other;
}

TEST(Products, IdsAreUnique)
{
    std::set<int> seen;
    for (const Product& product : all())
        for (const int id : product.ids)
            EXPECT_TRUE(id == 0 || product.transport != Transport::Usb || seen.insert(id).second)
                << std::hex << id;
}

TEST(Products, ExtensionUnitsAreInTheOrderOfTheDescriptor)
{
    const Product* recorder = findUsb(0x3A9F, 0x1806);
    ASSERT_TRUE(recorder && recorder->extensionUnit);
    // 55BE8E1C-2FDB-4F7A-BD8D-B9B1108D20C3
    EXPECT_EQ(*recorder->extensionUnit, (Guid{0x1C, 0x8E, 0xBE, 0x55, 0xDB, 0x2F, 0x7A, 0x4F, 0xBD, 0x8D,
                                              0xB9, 0xB1, 0x10, 0x8D, 0x20, 0xC3}));
}

// Whether code (not a comment) holds "pid_" and four hexadecimal digits.
static bool namesAnId(std::string line)
{
    line.resize(std::min(line.find("//"), line.size()));
    std::transform(line.begin(), line.end(), line.begin(), [](unsigned char c) { return std::tolower(c); });
    for (auto at = line.find("pid_"); at != line.npos; at = line.find("pid_", at + 1))
        if (line.substr(at + 4, 4).find_first_not_of("0123456789abcdef") == line.npos &&
            line.size() >= at + 8)
            return true;
    return false;
}

// Ids must live only in the table, or a device would sooner or later be only partly recognised.
TEST(Products, NoOtherCodeNamesAnId)
{
    namespace fs = std::filesystem;
    EXPECT_TRUE(namesAnId("path.contains(\"VID_3A9F&PID_6D10\")"));
    int files = 0;
    for (auto entry = fs::recursive_directory_iterator(VC_SOURCE); entry != fs::end(entry); ++entry) {
        const std::string name = entry->path().filename(), type = entry->path().extension();
        if (entry->is_directory() &&
            (name == "build" || name == "tests" || name == "products" || name[0] == '.'))
            entry.disable_recursion_pending();
        if (!entry->is_regular_file() || (type != ".cpp" && type != ".h" && type != ".c" && type != ".ini"))
            continue;
        if (name == "deviceInfo.ini")
            continue; // the application's data, whose groups are named by product key
        ++files;
        std::ifstream file(entry->path());
        for (std::string line; std::getline(file, line);)
            EXPECT_FALSE(namesAnId(line)) << entry->path() << ": " << line;
    }
    EXPECT_GT(files, 5);
}
