// What a source inherits from the one that it replaces: another camera, window or picture that the user has
// chosen, or the microphone that stands in for a missing one. Everything else starts with its defaults. To
// let it inherit another setting, add a line to the constructor.
//
//     const InheritedSettings inherited(scene.settings(oldId)); // the old source may go now
//     inherited.commit(scene.settings(newId));
//
// An audio source gets them through AudioEndpoint::inherit(). SceneEditor::replace() fits a video source into
// the place of the old one.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include <functional>

class InheritedSettings {
    using Settings = DeviceSettingController;

public:
    explicit InheritedSettings(const Settings& old)
    {
        const auto add = [&](auto get, auto set) {
            m_writes.append([value = (old.*get)(), set](Settings& successor) { (successor.*set)(value); });
        };
        if (isVideoSource(GRAPH_SOURCE_TYPE(old.getSceneChildType()))) {
            add(&Settings::getOrder, &Settings::setOrder);
            add(&Settings::getSourceHide, &Settings::setSourceHide);
            add(&Settings::getCustomName, &Settings::setCustomName);
        } else {
            // Passed on, but never lifted: nothing goes live by itself.
            if (old.getAudioMute()) add(&Settings::getAudioMute, &Settings::setAudioMute);
        }
    }

    void commit(Settings& successor) const
    {
        for (const auto& write : m_writes) write(successor);
    }

private:
    QList<std::function<void(Settings&)>> m_writes;
};
