#pragma once

namespace QVXSDK {

// Fills the list behind QvxModuleInfo::getSupportedModules; part of the SDK's start.
void registerModules();

} // namespace QVXSDK
