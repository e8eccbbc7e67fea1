#include "platform/sysinfo/environment.h"
#include "platform/sysinfo/hardware.h"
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

TEST(Hardware, DescribesAWorkstationAndAnEmptySystem)
{
    const vc::harness::Folder root;
    const auto write = [&](const std::filesystem::path& file, const std::string& text) {
        std::filesystem::create_directories((root / file).parent_path());
        std::ofstream(root / file) << text << '\n';
    };
    std::string threads;
    for (const char* package : {"0", "0", "1", "1"})
        threads += std::string("model name\t: Xeon ") + package +
                   "\ncpu MHz\t\t: 800.5\nphysical id\t: " + package +
                   "\ncpu cores\t: 8\npower management:\n\n";
    write("proc/cpuinfo", threads);
    write("proc/sys/kernel/osrelease", "6.1.0-9-amd64");
    write("sys/class/dmi/id/board_vendor", "ASUS");
    write("sys/class/dmi/id/board_name", "Z10");
    write("sys/devices/system/memory/block_size_bytes", "40000000");
    for (const char* block : {"memory0", "memory1", "memory7"})
        write(std::filesystem::path("sys/devices/system/memory") / block / "state", "online");
    write("sys/class/power_supply/mouse/type", "Battery");
    write("sys/class/power_supply/mouse/scope", "Device");
    write("usr/share/misc/pci.ids", "# Vendors\n8086  Intel Corporation\n\t2484  Wrong vendor\n10de  NVIDIA "
                                    "Corporation\n\t2484  GA104 [GeForce RTX 3070]\n\t\t1043 8784  TUF");
    const auto addDevice = [&](const std::string& address, const char* type, const char* vendor,
                               const char* driver) {
        const std::string folder = "sys/bus/pci/devices/" + address + '/';
        write(folder + "class", type);
        write(folder + "vendor", vendor);
        write(folder + "device", "0x2484");
        if (driver)
            std::filesystem::create_symlink(std::string("../drivers/") + driver, root / (folder + "driver"));
    };
    addDevice("0000:00:01.0", "0x020000", "0x8086", "e1000");
    addDevice("0000:01:00.0", "0x030000", "0x10de", "nvidia");
    addDevice("0000:02:00.0", "0x038000", "0x1002", nullptr);
    addDevice("0000:03:00.0", "0x030200", "0x10de", "nvidia");
    write("proc/driver/nvidia/gpus/0000:03:00.0/information", "Model: \t\t GeForce RTX 5090\nIRQ:   \t\t 16");
    write("sys/module/nvidia/version", "535.54.03");
    write("sys/bus/pci/devices/0000:01:00.0/mem_info_vram_total", "8589934592");

    const vc::sysinfo::Hardware found = vc::sysinfo::readHardware(root.path());
    EXPECT_EQ(found.processor, "Xeon 0,Xeon 1");
    EXPECT_EQ(found.cores, 16);
    EXPECT_EQ(found.clock, 800.5);
    EXPECT_EQ(found.boardMaker + found.boardName, "ASUSZ10");
    EXPECT_EQ(found.memory, 3ull << 30);
    EXPECT_FALSE(found.battery);
    ASSERT_EQ(found.adapters.size(), 3u);
    EXPECT_EQ(found.adapters[0].name, "NVIDIA Corporation GA104 [GeForce RTX 3070]");
    EXPECT_EQ(found.adapters[0].driver + ' ' + found.adapters[0].driverVersion, "nvidia 535.54.03");
    EXPECT_EQ(found.adapters[0].memory, 8ull << 30);
    EXPECT_EQ(found.adapters[1].name + found.adapters[1].driver, "PCI 1002:2484");
    EXPECT_EQ(found.adapters[2].name, "NVIDIA GeForce RTX 5090");

    const vc::sysinfo::Hardware nothing = vc::sysinfo::readHardware(root / "missing");
    EXPECT_EQ(nothing.processor + nothing.boardMaker, "");
    EXPECT_EQ(nothing.memory + nothing.adapters.size(), 0u);
}
