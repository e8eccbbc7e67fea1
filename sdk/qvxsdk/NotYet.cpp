// Sources do not exist yet: what the graph and the SDK's start ask of them is answered here, truthfully
// with "there are none". This file goes when the last of it is built.
#include "qvxsdk/Internal.h"

namespace QVXSDK::Source {

BaseSource* createSource(const SourceArguments&) { return nullptr; }
Controller::QvxSourceController* createController(QvxSourceType, Graph::GraphAccess&, int) { return nullptr; }

namespace SourceHelper {
bool isSourcePropertyValid(const QvxSourceProperty&) { return true; }
} // namespace SourceHelper

int MediaInfoParser::parse(const wchar_t*, QvxMediaInfo&) { return NOT_SUPPORTED; }

void buildFontList() {}
void startWindowListThread() {}
void stopWindowListThread() {}
void releaseSourceCaches() {}

} // namespace QVXSDK::Source
