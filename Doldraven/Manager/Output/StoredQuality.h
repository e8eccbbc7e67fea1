// What the output settings say about the quality of recordings, whatever is recorded.
#pragma once
#include "Doldraven/Manager/Output/EncoderChoice.h"

// The caller adds what it records: the size and rate, the channels, HDR and audio only.
RecordSettings storedRecordQuality();
