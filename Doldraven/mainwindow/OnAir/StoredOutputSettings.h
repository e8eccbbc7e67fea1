// Reads the stored settings of the current profile into the records that an output graph is started with.
#pragma once
#include "Doldraven/Manager/Output/EncoderChoice.h"

// `portraitTwin` selects the portrait output of dual-stream mode.
RecordSettings storedRecordSettings(bool portraitTwin);
StreamSettings storedStreamSettings(bool portraitTwin);

// The enabled targets: the landscape ones, then in dual-stream mode the portrait ones.
QList<StreamTargetInfo> buildStreamTargetList();

// A stream to an address that has no target record takes its format from the general stream settings.
StreamTargetInfo singleStreamTarget(const QString& url, const QString& key);
StreamSettings singleStreamSettings();
