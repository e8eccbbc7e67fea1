// Other programs of the maker that would take the capture devices away from Vireocast.
#pragma once

// Ends those that run, after asking the user. Returns false when the user prefers to keep them.
[[nodiscard]] bool askToCloseConflictingPrograms();
