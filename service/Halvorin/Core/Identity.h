// Holds the names and the version under which the service is known to the desktop and to phones.
#pragma once

namespace Identity {

inline constexpr char organization[] = "Quorvane";
inline constexpr char application[] = "Halvorin";
inline constexpr char version[] = "1.0.6";

} // namespace Identity
