// The controls of the noise suppression panel: two switches and, with an RTX card, the choice of the engine.
#pragma once

class EffectPanel;
class RtxDetector;

// What depends on detector.support() is updated with the next EffectPanel::showValues().
void fillNoisePanel(EffectPanel& panel, RtxDetector& detector);
