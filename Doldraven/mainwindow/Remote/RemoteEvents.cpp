#include "Doldraven/mainwindow/Remote/RemoteEvents.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "Doldraven/mainwindow/Scenes/SceneLoader.h"

void reportToRemoteClients(const SceneList& scenes, const SceneLoader& loader, OnAir& onAir)
{
    WebsocketManager* const remote = WebsocketManager::singleton();
    const CSceneManager* const manager = CSceneManager::singleton();

    QObject::connect(&loader, &SceneLoader::loadedChanged, remote, [remote](bool loaded) {
        if (!loaded) return;
        remote->refreshServerForSupportedDevices();
        remote->emitSceneListChanged();
    });
    QObject::connect(&scenes, &SceneList::created, remote, &WebsocketManager::emitSceneCreated);
    QObject::connect(&scenes, &SceneList::removed, remote, &WebsocketManager::emitSceneRemoved);
    QObject::connect(&scenes, &SceneList::programChanged, remote, [remote, manager] {
        remote->emitCurrentProgramSceneChanged(manager->getCurrenMainGraphId());
    });
    const auto reportPreview = [remote, &scenes] {
        const QString id = scenes.previewSceneId();
        if (!id.isEmpty()) remote->emitCurrentPreviewSceneChanged(id);
    };
    QObject::connect(manager, &CSceneManager::currentGraphChange, &scenes, reportPreview);
    QObject::connect(&scenes, &SceneList::directorModeChanged, remote, reportPreview);

    // While an output stops, its files are not complete yet.
    QObject::connect(&onAir.record(), &OutputControl::stateChanged, remote, [remote](OutputState state) {
        if (state != OutputState::Starting && state != OutputState::Stopping)
            remote->emitRecordStateChanged(state != OutputState::Idle, state == OutputState::Paused);
    });
    QObject::connect(&onAir.stream(), &OutputControl::stateChanged, remote, [remote](OutputState state) {
        if (state != OutputState::Starting && state != OutputState::Stopping)
            remote->emitStreamStateChanged(state != OutputState::Idle);
    });
}
