// A user of Halvorin with fresh settings and a download folder of their own.
#pragma once
#include "platform/paths/paths.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "tests/harness/process.h"
#include "tests/ui/UiTest.h"
#include <QAbstractButton>
#include <QApplication>
#include <QSettings>
#include <fstream>
#include <gmock/gmock.h>

struct Companion : testing::Test {
    Companion()
    {
        for (const char* file : {"Halvorin.conf", "endpoints.ini"})
            std::filesystem::remove(vc::paths::config() / file);
        std::ofstream(vc::paths::config() / "../user-dirs.dirs")
            << "XDG_DOWNLOAD_DIR=" << downloads.path() << "\n";
        config.setServerPort("0");
    }

    static QSettings settings(const char* file)
    {
        return QSettings(QString::fromStdString(vc::paths::config() / file), QSettings::IniFormat);
    }

    static void setEndpoint(const QString& key, const std::string& value)
    {
        settings("endpoints.ini").setValue(key, QString::fromStdString(value));
    }

    static void writeScript(const std::filesystem::path& file, const std::string& commands)
    {
        std::ofstream(file) << "#!/bin/sh\n" << commands << "\n";
        std::filesystem::permissions(file, std::filesystem::perms::owner_all);
    }

    // Waits for a window of this class to be on the screen.
    template <class Window>
    static Window& shown()
    {
        Window* found = nullptr;
        const bool appeared = uitest::waitFor([&] {
            for (QWidget* widget : QApplication::topLevelWidgets())
                if (widget->isVisible() && (found = qobject_cast<Window*>(widget))) return true;
            return false;
        });
        if (!appeared) throw std::runtime_error(std::string("No ") + Window::staticMetaObject.className());
        uitest::show(*found);
        return *found;
    }

    [[nodiscard]] static bool comesToSay(const QWidget& window, const QString& text)
    {
        if (uitest::waitFor([&] { return uitest::visibleText(window).contains(text); })) return true;
        ADD_FAILURE() << "The window says:\n" << uitest::visibleText(window).toStdString();
        return false;
    }

    // Saves a screenshot and checks that no text id shows.
    static QString look(QWidget& window, const QString& name)
    {
        uitest::show(window);
        window.repaint();
        const QString text = uitest::visibleText(window) + window.windowTitle();
        EXPECT_FALSE(text.contains("DESKTOP_") || text.contains("LAB_")) << text.toStdString();
        return uitest::screenshot(window, "halvorin-" + name);
    }

    // Takes a screenshot of the next dialog and clicks a button of it.
    static uitest::ModalAnswer lookAndClick(const QString& name, const QString& button)
    {
        return uitest::ModalAnswer([=](QWidget& dialog) {
            look(dialog, name);
            uitest::click(dialog, button);
        });
    }

    ConfigRepository& config = ConfigRepository::instance();
    vc::harness::Folder downloads, scratch;
};
