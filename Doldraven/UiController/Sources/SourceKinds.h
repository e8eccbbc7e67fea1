// The kinds of video source, in the order in which the add dialog offers them.
// A new kind is one SourceForm and one row.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <span>

class SourceForm;

struct SourceKind {
    GRAPH_SOURCE_TYPE type;
    const char* nameId;
    const char* iconClass;
    SourceForm* (*createForm)(); // also edits the source, unless it is a camera
};

std::span<const SourceKind> sourceKinds();
const SourceKind& sourceKind(GRAPH_SOURCE_TYPE type);
