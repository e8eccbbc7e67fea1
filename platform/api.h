#pragma once
// Marks the exported symbols of the suite's shared libraries; everything else is hidden.
#define VC_API __attribute__((visibility("default")))
