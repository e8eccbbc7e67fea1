// The controls of the keystone correction: while the corners are edited, what to do and a button to confirm
// them; then the size of the result.
#pragma once

class EffectPanel;

void fillKeystonePanel(EffectPanel& panel);
