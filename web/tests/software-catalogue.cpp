#include "platform/paths/paths.h"
#include "tests/harness/web.h"
#include "tests/ui/UiTest.h"
#include "ui/SettingsGroup.h"
#include "web/QorvServerController.h"
#include <fstream>

namespace {

using Reply = vc::harness::WebService::Reply;

class SoftwareCatalogue : public testing::Test {
protected:
    void SetUp() override
    {
        std::ofstream(vc::paths::config() / "endpoints.ini") << "[WebApi]\nAddress=" << service.url() << "\n";
        service.on("/software/software_api.php", [](const auto& request) {
            if (request.field("country") == "show")
                return Reply{.body = R"([{"id":1,"country_abb":""},{"id":2,"country_abb":"tw"},
                                         {"id":3,"country_abb":"de","country_name":"Germany"}])"};
            if (request.field("os") == "show")
                return Reply{.body = R"([{"id":5,"os":"Windows 10"},{"id":"6","os":"Windows 10 x64"},
                                         {"id":7,"os":"Windows 11"},{"id":8,"os":"Windows Server 2012 x64"},
                                         {"id":9,"os":"Debian )" +
                                     QSysInfo::productVersion().toStdString() + R"( x64"}])"};
            return Reply{.body = "[]"};
        });
    }

    // Returns what `request` passes to its handler, which it must call once and not before it returns.
    template <class Result>
    static Result resultOf(const std::function<void(QObject*, std::function<void(const Result&)>)>& request)
    {
        std::optional<Result> result;
        QObject owner;
        request(&owner, [&](const Result& value) {
            EXPECT_FALSE(result);
            result = value;
        });
        EXPECT_FALSE(result);
        uitest::require([&] { return result.has_value(); }, "the answer");
        return *result;
    }

    bool init()
    {
        return resultOf<bool>([this](auto* owner, const auto& done) { catalogue.init(owner, done); });
    }

    bool updateDevices(const QStringList& paths)
    {
        return resultOf<bool>(
            [&](auto* owner, const auto& done) { catalogue.updateDeviceList(owner, paths, done); });
    }

    QorvServerController::Releases releases(const DOWNLOAD_INFO_REQUEST& request)
    {
        return resultOf<QorvServerController::Releases>([&](auto* owner, const auto& done) {
            catalogue.sendRequestForDownloadInfo(owner, request, done);
        });
    }

    QorvServerController::Releases suitableReleases()
    {
        return resultOf<QorvServerController::Releases>([&](auto* owner, const auto& done) {
            catalogue.requestSuitableReleases(owner, {.p_id = "46"}, "zh-TW", done);
        });
    }

    vc::harness::WebService service;
    QorvServerController& catalogue = *QorvServerController::getInstance();
};

// There is one catalogue in a process, so its whole life is one test.
TEST_F(SoftwareCatalogue, FindsDevicesAndReleases)
{
    const QString camera = "/sys/usb1#VID_3A9F&PID_E6D4#1",
                  card = "pci#ven_12ab&dev_0710&subsys_1&vid_1&pid_2";
    service.on("/software/p_info_api.php",
               {.body = R"([{"id":61,"p_name":"Camera","d_pnpid":"vid_3a9f&pid_c52b"}])"});
    EXPECT_TRUE(updateDevices({camera, "no key", card}));
    EXPECT_EQ(service.requests("/software/p_info_api.php").at(0).body,
              "{\n    \"d_pnpid\": [\n        \"VID_3A9F&PID_E6D4\",\n"
              "        \"ven_12ab&dev_0710&subsys_1\"\n    ]\n}\n");
    EXPECT_FALSE(catalogue.getDeviceBasicInfo(camera)) << "known before init()";
    EXPECT_FALSE(updateDevices({"no key"}));

    // The login page of a public network is a failure, after which everything is fetched again.
    const std::string script = "/software/software_api.php";
    {
        vc::harness::WebService hotel;
        hotel.on("*", {.body = "<html>"});
        SettingsGroup({}, "ServerInfo").set("API_SERVER", QString::fromStdString(hotel.url(script)));
        EXPECT_FALSE(init());
        EXPECT_FALSE(releases({}));
        EXPECT_EQ(hotel.requests().size(), 2u);

        // Nor is anything offered while it is unknown which releases are for this system.
        hotel.on("*", [](const auto& request) {
            return Reply{.body =
                             request.field("quorvane_api") == "tapewell" ? R"([{"version":"99.0"}])" : ""};
        });
        EXPECT_FALSE(suitableReleases());
        SettingsGroup({}, "ServerInfo").remove("API_SERVER");
    }
    EXPECT_TRUE(init());
    EXPECT_TRUE(init());
    QStringList lists;
    for (const auto& request : service.requests(script))
        for (const char* list : {"country", "p_category", "p_category_s", "os", "show_download"})
            if (request.field(list) == "show") lists << list;
    EXPECT_EQ(lists.join(' '), "country p_category p_category_s os show_download");

    ASSERT_TRUE(catalogue.getDeviceBasicInfo(camera));
    EXPECT_EQ(catalogue.getDeviceBasicInfo(camera)->id, "61");
    EXPECT_FALSE(catalogue.getDeviceBasicInfo(card));
    EXPECT_EQ(catalogue.exchangeLanguageToCountryId("zh-Hant-TW"), "tw");
    EXPECT_EQ(catalogue.exchangeLanguageToCountryId("de"), "de");
    EXPECT_EQ(catalogue.exchangeLanguageToCountryId("en-US"), "");
    EXPECT_EQ(catalogue.exchangeX64OsId("10"), "6");
    EXPECT_EQ(catalogue.exchangeX64OsId("11"), "7");
    EXPECT_EQ(catalogue.exchangeX64OsId(""), "");

    service.on(script, {.body = R"([{"version":"1.2","download_ftp":"b.zip"},
                                    {"version":"1.3","download_global":"a.zip","p_category":20}])"});
    const auto found = releases({.p_id = "46", .country = "de"});
    ASSERT_TRUE(found);
    ASSERT_EQ(found->size(), 2);
    EXPECT_EQ(found->at(0).download_global, "b.zip");
    EXPECT_EQ(found->at(1).download_ftp, "a.zip");
    EXPECT_EQ(found->at(1).p_category, "20");
    const auto sent = service.requests(script).back();
    EXPECT_EQ(sent.field("quorvane_api"), "tapewell");
    EXPECT_EQ(sent.field("p_id"), "46");
    EXPECT_EQ(sent.field("country"), "de");
    EXPECT_FALSE(sent.field("os"));

    EXPECT_EQ(suitableReleases()->size(), 2);
    EXPECT_EQ(service.requests(script).back().field("os"), "9");
    EXPECT_EQ(service.requests(script).back().field("country"), "tw");

    service.on(script, {.status = 500});
    EXPECT_FALSE(releases({}));
    service.on(script, {.silent = true});
    EXPECT_FALSE(releases({}));
    std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    EXPECT_FALSE(QorvServerController::isSetUp());
    EXPECT_FALSE(releases({}));
}

TEST(SoftwareVersions, AreComparedByTheirNumbers)
{
    EXPECT_EQ(QorvServerController::versionCompare("1.2.10", "1.2.9"), 1);
    EXPECT_EQ(QorvServerController::versionCompare("1.2", "1.2.0"), -1);
    EXPECT_EQ(QorvServerController::versionCompare("3.0", "3.0"), 0);
    EXPECT_EQ(QorvServerController::versionCompare("v2.0", "1.0"), -1);

    QList<ReturnDetialInfo> all;
    for (const auto& [product, category, version] : {std::tuple("1", "35", "1.0"),
                                                     {"1", "20", "1.9"},
                                                     {"2", "21", "1.0"},
                                                     {"1", "22", "1.10"},
                                                     {"3", "5", "9.0"},
                                                     {"1", "10", "1.0"},
                                                     {"9", "31", "1.1"},
                                                     {"9", "41", "0.1"}})
        all << ReturnDetialInfo{.version = version,
                                .download_global = "setup",
                                .p_id = product,
                                .p_category = "2",
                                .p_category_s = category};
    QStringList latest;
    for (const ReturnDetialInfo& release : QorvServerController::filterLatestDownloads(all))
        latest << release.p_category_s + ":" + release.version;
    EXPECT_EQ(latest, QStringList({"21:1.0", "22:1.10", "10:1.0", "31:1.1", "41:0.1"}));

    // Product 1 also has a 1.9 in category 20, and 1.10 in the neighbouring category 22.
    EXPECT_EQ(QorvServerController::newerRelease(all, "20", "1.8")->version, "1.9");
    EXPECT_FALSE(QorvServerController::newerRelease(all, "20", "1.9"));
    // Nobody can install a release without a package.
    all << ReturnDetialInfo{.version = "2.0", .p_category_s = "20"};
    EXPECT_FALSE(QorvServerController::newerRelease(all, "20", "1.9"));
}

} // namespace
