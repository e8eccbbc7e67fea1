// Tests of the cloud client against the scripted service. Each checks at its end that no secret was logged,
// or stored unencrypted.
#pragma once
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "tests/harness/cloud.h"
#include "tests/ui/UiTest.h"
#include <optional>

class CloudTest : public testing::Test {
protected:
    using Reply = vc::harness::WebService::Reply;

    void SetUp() override
    {
        SettingsGroup().clear();
        account.clear();
        service.install(vc::paths::config());
        ASSERT_TRUE(vc::log::start({.root = log.path()}));
    }

    void TearDown() override
    {
        vc::log::stop();
        ASSERT_TRUE(vc::settings::flushAll());
        std::filesystem::remove(vc::paths::config() / "endpoints.ini");
        int files = 0;
        for (const auto& folder : {log.path(), vc::paths::config()}) {
            for (const auto& file : std::filesystem::recursive_directory_iterator(folder)) {
                if (!file.is_regular_file()) continue;
                ++files;
                const std::string text = vc::harness::contents(file.path());
                for (const std::string& secret : service.secrets())
                    EXPECT_EQ(text.find(secret), text.npos) << secret << " in " << file.path();
            }
        }
        EXPECT_GE(files, 2);
    }

    // Makes a request and waits until it calls back.
    template <class Result>
    static Result resultOf(const std::function<void(const CloudCallback<Result>&)>& request)
    {
        std::optional<Result> result;
        QObject receiver;
        request({&receiver, [&](const Result& value) {
                     EXPECT_FALSE(result) << "called back twice";
                     result = value;
                 }});
        EXPECT_FALSE(result) << "called back before the request returned";
        uitest::require([&] { return result.has_value(); }, "the callback");
        return *result;
    }

    vc::harness::CloudService service;
    const vc::harness::Browser browser;
    const vc::harness::Folder log;
    QObject context;
    CorvellCloud& cloud = *CorvellCloud::getInstance();
    UserAccountController& account = *UserAccountController::getInstance();
    GlobalSettingController& settings = *GlobalSettingController::getInstance();
};
