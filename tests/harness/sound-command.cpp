// sound play SINK HZ LEVEL SECONDS       plays a tone; LEVEL is its peak in dB of full scale
// sound level SOURCE [HZ]                prints the level of that tone, or of everything
// sound microphone NAME DESCRIPTION [PROPERTIES]     plugs one in, fed by the sink NAME-feed
// sound speaker NAME DESCRIPTION [PROPERTIES]
// sound beeps NAME SECONDS               plugs in a microphone that beeps when a camera with flash=1 flashes
// sound unplug NAME
#include "sound.h"
#include <iostream>

int main(int count, char** arguments)
{
    using vc::harness::Sound;
    const std::vector<std::string> words(arguments + 1, arguments + count);
    const std::string verb = words.empty() ? "" : words[0];
    try {
        Sound sound(Sound::around);
        if (verb == "play" && words.size() == 5) {
            const auto tone = sound.play(words[1], std::stod(words[2]), std::stod(words[3]));
            std::this_thread::sleep_for(std::chrono::duration<double>(std::stod(words[4])));
        } else if (verb == "level" && words.size() > 1) {
            std::cout << sound.level(words[1], words.size() > 2 ? std::stod(words[2]) : 0) << "\n";
        } else if (verb == "microphone" && words.size() > 2) {
            sound.plugMicrophone(words[1], words[2], words.size() > 3 ? words[3] : "");
        } else if (verb == "speaker" && words.size() > 2) {
            sound.plugSpeaker(words[1], words[2], words.size() > 3 ? words[3] : "");
        } else if (verb == "beeps" && words.size() == 3) {
            const Sound::Beeps beeps(sound, words[1]);
            std::this_thread::sleep_for(std::chrono::duration<double>(std::stod(words[2])));
        } else if (verb == "unplug" && words.size() > 1) {
            sound.unplug(words[1]);
        } else {
            std::cerr << "sound: play, level, microphone, speaker, beeps or unplug; see "
                         "tests/harness/sound-command.cpp\n";
            return 2;
        }
    } catch (const std::exception& error) {
        std::cerr << "sound: " << error.what() << "\n";
        return 1;
    }
}
