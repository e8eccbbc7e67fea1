// The steps of a check. They keep no state and run on the caller's thread.
#pragma once
#include "helpers/RtxCapabilityChecker/Reporter.h"

namespace vc::rtx {

Checker::GpuInfo detectGpu(const Reporter& log);

// Locates, loads and tests one SDK, or both.
Checker::SdkDetails detectSdk(Kind kind, const Reporter& log);
Checker::SdkInfo detectSdks(const Reporter& log);

// Load the library `sdk.dllPath` and one of its effects. They fill `dllLoaded`, `missingFunctions`,
// `modelPath` and `errorMessage`, and return whether the SDK works.
bool tryAudioSdk(Checker::SdkDetails& sdk, const Reporter& log);
bool tryVideoSdk(Checker::SdkDetails& sdk, const Reporter& log);

// The complete procedures, with their progress messages.
Checker::CheckResult check(Kind kind, const Reporter& log);
Checker::DetailedResult checkDetailed(const QList<Kind>& kinds, const Reporter& log);

} // namespace vc::rtx
