// Another process that writes settings:
//   settings-child count NAME     counts up in two keys of a store until it is killed
//   settings-child set NAME VALUE [stay]     sets one key without asking for a save, and ends or stays
#include "platform/settings/settings.h"
#include <cstdlib>
#include <string>
#include <unistd.h>

int main(int count, char** arguments)
{
    if (count < 3) return 2;
    auto& settings = vc::settings::store(arguments[2]);
    if (std::string(arguments[1]) == "count")
        for (int i = settings.get("First/Counter", 0) + 1;; ++i) {
            settings.set("First/Counter", i);
            settings.set("Last/Counter", i);
            settings.flush();
        }
    settings.set("a", std::atoi(arguments[3]));
    while (count > 4) pause();
    return 0;
}
