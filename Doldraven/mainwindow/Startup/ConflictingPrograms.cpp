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

} // namespace

bool askToCloseConflictingPrograms()
{
    QStringList names;
    for (const Program& program : programs)
        if (program.displayName && !vc::process::running(program.executable).empty())
            names << program.displayName;
    names.removeDuplicates();

    const QString question = uiText("LAB_VC_ACTIVATED_CLOSE_REC")
                                 .replace("{0}", QLocale(Texts::language()).createSeparatedList(names));
    if (!names.isEmpty() && !MessageDialog::confirm(nullptr, uiText("LAB_SOFT_ALARM"), question))
        return false;

    for (const Program& program : programs)
        for (const int id : vc::process::running(program.executable))
            if (!vc::process::terminate(id)) UI_LOG(Warning) << "Cannot end" << program.executable;
    return true;
}
