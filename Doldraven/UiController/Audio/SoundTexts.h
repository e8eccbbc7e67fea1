// The names of audio sources and devices as the panels show them. Those of the system's defaults are
// translated, while remote clients see them in English.
#pragma once
#include "Doldraven/Manager/Editors/AudioEditor.h"

namespace SoundTexts {

QString nameOf(const AudioEditor& source);
QString rowTextOf(const AudioEditor& source); // the name, and why less is heard than the row promises
QString nameOf(const AudioRules::Choice& device);
QString decibels(int percent); // "-9 dB"

} // namespace SoundTexts
