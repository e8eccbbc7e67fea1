// Reads the quality of recordings from the output settings, whatever is recorded.
#pragma once
#include "Doldraven/Manager/Output/EncoderChoice.h"

// The caller adds what it records: the size and rate, the channels, HDR and audio only.
RecordSettings storedRecordQuality();
