#pragma once
#include <QtGlobal>

// Writes each Qt message to standard error and, unless it is fatal, to the service log. Any thread may call.
void serviceMessageHandler(QtMsgType type, const QMessageLogContext& context, const QString& message);
