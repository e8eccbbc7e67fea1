// The program output graphs, which exist only while a recording or a stream needs them.
#pragma once
#include <QList>

class CGraphManager;

namespace OutputGraphs {

// The landscape output, then its portrait twin if there is one; running or not.
QList<CGraphManager*> all();
// Those that a recording takes, running. Empty if one of them cannot run.
QList<CGraphManager*> runForRecording();
// Deletes the SDK graph of each output that neither records nor streams.
void releaseIdle();

bool isPortraitTwin(const CGraphManager* graph);

} // namespace OutputGraphs
