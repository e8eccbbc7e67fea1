// Private D-Bus connections for the platform services.
#pragma once
#include "platform/handle.h"
#include <gio/gio.h>

namespace vc::session {

template <class T>
using Object = Handle<T, g_object_unref>;
using Variant = Handle<GVariant, g_variant_unref>;

// Without this check GIO would launch a session bus of its own.
bool hasSessionBus();

// A private connection: closing it withdraws everything that was requested through it.
Object<GDBusConnection> connect(GBusType type, GCancellable* cancellable);

} // namespace vc::session
