// A scripted server that offers one firmware package, and a desktop that notes which folder is opened.
#pragma once
#include "platform/paths/paths.h"
#include "tests/harness/publisher.h"
#include "tests/harness/web.h"
#include "web/UnzipController.h"
#include <QDir>
#include <fstream>
#include <gtest/gtest.h>

class PackageServer {
public:
    PackageServer()
    {
        std::ofstream(vc::paths::config() / "endpoints.ini")
            << "[WebApi]\nAddress=" << web.url() << "\n[Installer]\nPublisher=" << publisher.certificate()
            << "\nLauncher=env\n";
        std::filesystem::create_directory(m_folder / "bin");
        const std::filesystem::path browser = m_folder / "bin/xdg-open";
        std::ofstream(browser) << "#!/bin/sh\necho \"$1\" >'" << (m_folder / "opened").string() << "'\n";
        std::filesystem::permissions(browser, std::filesystem::perms::owner_all);
        qputenv("PATH", QByteArray::fromStdString((m_folder / "bin").string()) + ':' + m_path);
    }
    ~PackageServer()
    {
        qputenv("PATH", m_path);
        std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    }

    // Offers a zip file that holds this program, in a folder of its own. Returns the address.
    QString offer(const std::string& program, const std::string& script, bool isSigned = true)
    {
        const std::filesystem::path in = m_folder / "in";
        std::filesystem::remove_all(in);
        std::filesystem::create_directories(in / "tool");
        std::ofstream(in / "tool" / program) << "#!/bin/sh\n" << script;
        if (isSigned) publisher.sign(in / "tool" / program);
        return pack();
    }
    // Adds a byte to the program that is offered.
    QString tamper(const std::string& program)
    {
        std::ofstream(m_folder / "in/tool" / program, std::ios::app) << "\n";
        return pack();
    }

    // The address that the desktop was asked to open.
    std::string opened() const { return vc::harness::contents(m_folder / "opened"); }

    vc::harness::WebService web;
    const vc::harness::Publisher publisher;

private:
    QString pack()
    {
        const std::filesystem::path package = m_folder / "firmware.zip";
        EXPECT_TRUE(UnzipController::compressDir(QString::fromStdString(m_folder / "in"),
                                                 QString::fromStdString(package)));
        web.on("/firmware.zip", {.file = package});
        return QString::fromStdString(web.url("/firmware.zip"));
    }

    const vc::harness::Folder m_folder;
    const QByteArray m_path = qgetenv("PATH");
};
