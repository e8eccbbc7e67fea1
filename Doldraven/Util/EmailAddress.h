// A regular expression for one e-mail address, in lower case.
#pragma once
#include <QString>

inline const QString EMAIL_ADDRESS = QStringLiteral("[a-z0-9._%+-]+@[a-z0-9.-]+\\.[a-z]{2,63}");
