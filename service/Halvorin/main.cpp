#include "service/Halvorin/Startup/Service.h"

int main(int argc, char** argv)
{
    return Service::run(argc, argv);
}
