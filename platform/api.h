#pragma once
// Marks what a shared library of the suite offers to the others; everything else stays hidden.
#define VC_API __attribute__((visibility("default")))
