#include "platform/sysinfo/environment.h"
#include "tests/harness/process.h"
#include <fstream>
#include <gtest/gtest.h>

TEST(MachineEnvironment, ReadsAssignments)
{
    const std::pair<const char*, std::optional<std::string>> cases[] = {
        {"KIT=/opt/a b \r\n", "/opt/a b"},          {"KIT=/old\n\n  export KIT=\"/new\"", "/new"},
        {"KIT='$HOME'\nKIT_DIR=/other", "$HOME"},   {"KIT=", ""},
        {"#KIT=/off\nMY_KIT=/other", std::nullopt},
    };
    const vc::harness::Folder folder;
    for (const auto& [text, value] : cases) {
        std::ofstream(folder / "environment") << text;
        EXPECT_EQ(vc::sysinfo::machineVariable("KIT", folder / "environment"), value) << text;
    }
    EXPECT_EQ(vc::sysinfo::machineVariable("KIT", folder / "missing"), std::nullopt);
}
