// The kinds of video source, in the order in which the add dialog offers them. To add one:
//
// 1. Name it in GRAPH_SOURCE_TYPE. The compiler then lists the places that must know it.
// 2. Give SourceRequest a function that turns the user's choice into the engine's property and into stored
//    settings; Doldraven/Util/Settings/SourceSettings.def has a row for each. Its stored() restores the
//    source at the next start.
// 3. Write a SourceForm, such as Forms/PictureForm. It adds and edits the source with addVideoSource() and
//    updateVideoSource().
// 4. Add a row to SourceKinds.cpp, its name to texts.tsv and its icon to an icons.tsv. The test
//    ui-resources finds a name or icon that is missing.
//
// What the engine cannot show yet begins in sdk/qvxsdk/Source/ProxiedSource.h.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <span>

class SourceForm;

struct SourceKind {
    GRAPH_SOURCE_TYPE type;
    const char* nameId;
    const char* icon;
    SourceForm* (*createForm)(); // also edits the source, unless it is a camera
};

std::span<const SourceKind> sourceKinds();
const SourceKind& sourceKind(GRAPH_SOURCE_TYPE type);
