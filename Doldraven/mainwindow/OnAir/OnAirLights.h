// Decides what the lights of the devices show: what records and streams, and what is wrong with it.
#pragma once
#include "Doldraven/mainwindow/OnAir/OutputRules.h"

class OnAirMessages;
class RecordControl;
class StreamMonitor;

class OnAirLights {
public:
    OnAirLights(const RecordControl& record, const StreamMonitor& stream, const OnAirMessages& messages)
        : m_record(record), m_stream(stream), m_messages(messages)
    {
    }

    // Call this after each change of the outputs, their storage or their messages.
    void update(const DeviceRecordStatus& cards, const QList<int>& remainingSeconds);

private:
    // Whose storage they judge. A warning outlasts its recording, for a user who was away, until something
    // else runs.
    enum class Recorder { None, Program, EarlierProgram, Cards };
    Recorder currentRecorder(bool cardsRecord, bool devicesRecord);

    const RecordControl& m_record;
    const StreamMonitor& m_stream;
    const OnAirMessages& m_messages;
    Recorder m_recorder = Recorder::None;
    bool m_besideOthers = false; // something else has run since before the last recording was refused
};
