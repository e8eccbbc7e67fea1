#include "Doldraven/mainwindow/Startup/Application.h"

int main(int argc, char** argv)
{
    return Application::run(argc, argv);
}
