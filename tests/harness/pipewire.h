// A PipeWire server of the test's own, with a session manager that links streams but opens no hardware.
//
//   PipeWire pipeWire;                                 // PIPEWIRE_RUNTIME_DIR now names it
//   EXPECT_THAT(PipeWire::nodes(), HasSubstr("my-node"));
//
// It serves PulseAudio's clients, too: see Sound::pipeWire.
//
// From the shell: tests/with-pipewire COMMAND …; or declare a test with `vc_test(… WITH pipewire)`.
#pragma once
#include "process.h"

namespace vc::harness {

class PipeWire {
public:
    PipeWire();
    ~PipeWire();

    std::string soundServer() const { return "unix:" + (m_folder / "sound").string(); }

    // The nodes of the current server with their properties, as `pw-cli ls Node` prints them.
    static std::string nodes();

    // Another program's virtual camera, called "Other", that shows a pattern of videotestsrc. Returns once
    // the node exists. `properties` are added to the node's: ",key=value".
    static Process offerCamera(const std::string& node, const std::string& pattern,
                               const std::string& properties = "");

private:
    Folder m_folder;
    Process m_server, m_sessionManager;
};

} // namespace vc::harness
