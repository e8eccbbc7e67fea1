// Extracts the text of release notes, which the maker's web services write in HTML or as plain lines.
#pragma once
#include "platform/api.h"
#include <QString>

VC_API QString plainText(const QString& notes);
