// The settings objects of all sources and graphs, by profile. Each is created on first use. There is one
// cache, on the GUI thread.
#pragma once
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include <array>
#include <map>
#include <memory>
#include <vector>

class SourceSettings {
public:
    struct Key {
        QString kind;    // "Video" or "Audio"; empty for a graph
        QString childId; // of the source; empty for a graph
        QString profile; // empty for the current one
        QString graphId; // empty for the selected graph of the profile
    };

    DeviceSettingController& get(const Key& key);
    DeviceSettingController* find(const Key& key) const; // null if it was not used yet
    // The next get() creates a new object; the old one stays valid.
    void retire(const Key& key);

private:
    using FullKey = std::array<QString, 4>;
    static FullKey complete(const Key& key);

    std::map<FullKey, std::unique_ptr<DeviceSettingController>> m_settings;
    std::vector<std::unique_ptr<DeviceSettingController>> m_retired;
};
