// The time of a large download against that of `curl` (aim: below 2), and the memory that it takes (aim:
// below 64 MB).
//
//   build/alone 120 --fresh bench-downloads [MEGABYTES]      1024 by default
#include "tests/harness/process.h"
#include "tests/harness/web.h"
#include "web/downloadFunction.h"
#include <QCoreApplication>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sys/resource.h>

namespace {

constexpr int rounds = 3;

template <class Work>
double seconds(Work work)
{
    const auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

double peakMemoryMb()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

bool download(const std::string& url, const std::string& folder)
{
    downloadFunction downloader;
    int result = downloadFunction::Failed;
    QObject::connect(&downloader, &downloadFunction::allDownloadFinished, qApp, [&](int code) {
        result = code;
        QCoreApplication::quit();
    });
    downloader.startDownload(
        {{.url = QString::fromStdString(url), .folder = QString::fromStdString(folder)}});
    QCoreApplication::exec();
    return result == downloadFunction::Success;
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication qt(argc, argv);
    const std::uintmax_t megabytes = argc > 1 ? std::stoul(argv[1]) : 1024;
    const vc::harness::Folder folder;
    const std::string source = folder / "source", copy = folder / "package";
    std::ofstream(source).close();
    std::filesystem::resize_file(source, megabytes << 20);
    vc::harness::WebService service;
    service.on("/package", {.file = source});

    std::vector<double> theirs, ours;
    const double memoryBefore = peakMemoryMb();
    for (int round = 0; round < rounds; ++round) {
        theirs.push_back(seconds([&] {
            vc::harness::outputOf({"curl", "--silent", "--output", copy, service.url("/package")});
        }));
        std::filesystem::remove(copy);
        bool arrived = false;
        ours.push_back(seconds([&] { arrived = download(service.url("/package"), folder.path()); }));
        if (!arrived || std::filesystem::file_size(copy) != megabytes << 20) return 1;
        std::filesystem::remove(copy);
    }
    const double their = std::ranges::min(theirs), our = std::ranges::min(ours);
    std::printf("%ju MB: curl %.2f s, here %.2f s (%.2f times as long), memory +%.0f MB\n", megabytes, their,
                our, our / their, peakMemoryMb() - memoryBefore);
}
