#pragma once

class OnAir;
class SceneList;
class SceneLoader;

// Reports to remote clients what happens to the scenes and outputs, whoever causes it. All three must live as
// long as the window.
void reportToRemoteClients(const SceneList& scenes, const SceneLoader& loader, OnAir& onAir);
