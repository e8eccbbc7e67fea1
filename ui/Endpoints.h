// Reads outside addresses and client ids from "endpoints.ini" in the user's configuration folder or, for keys
// that this file lacks, from the one beside the program. An empty value means that nothing is sent or opened.
// Thread-safe.
//
//   Endpoints::value("Analytics/MeasurementId")
#pragma once
#include "platform/api.h"
#include <QString>

namespace Endpoints {

VC_API QString value(const QString& key);

} // namespace Endpoints
