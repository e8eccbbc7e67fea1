#include "Doldraven/mainwindow/Startup/ConflictingPrograms.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QLocale>

namespace {

struct Program {
    const char* executable;
    const char* displayName; // Null for a background service that is ended without a question.
};

constexpr Program programs[] = {
    {"Tapewell 4", "Tapewell 4"},   {"TapewellService", nullptr},           {"VistrelleV4", "Vistrelle 4"},
    {"Brindlemoor", "Brindlemoor"}, {"Brindlemoor Service", "Brindlemoor"},
};

struct Process {
    int id;
    const Program* program;
};

// One pass over all processes, because the main window waits for it.
std::vector<Process> findRunning()
{
    std::vector<Process> found;
    for (const int id : vc::process::all()) {
        const std::string name = vc::process::name(id);
        for (const Program& program : programs)
            if (name == program.executable) found.push_back({id, &program});
    }
    return found;
}

} // namespace

bool askToCloseConflictingPrograms()
{
    std::vector<Process> running = findRunning();
    if (running.empty()) return true;
    QStringList names;
    for (const Program& program : programs)
        if (program.displayName && std::ranges::count(running, &program, &Process::program))
            names << program.displayName;
    names.removeDuplicates();

    const QString question = uiText("LAB_VC_ACTIVATED_CLOSE_REC")
                                 .replace("{0}", QLocale(Texts::language()).createSeparatedList(names));
    if (!names.isEmpty()) {
        if (!MessageDialog::confirm(nullptr, uiText("LAB_SOFT_ALARM"), question)) return false;
        running = findRunning(); // meanwhile, some may have ended
    }
    for (const auto& [id, program] : running)
        if (!vc::process::terminate(id)) UI_LOG(Warning) << "Cannot end" << program->executable;
    return true;
}
