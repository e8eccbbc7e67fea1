// The client of the maker's software catalogue, which knows the newest release of every program and device.
// There is one, on the GUI thread.
//
//   auto* catalogue = QorvServerController::getInstance();
//   catalogue->init(this, [=, this](bool ready) {
//       const QString country = catalogue->exchangeLanguageToCountryId("de-DE");
//       catalogue->sendRequestForDownloadInfo(this, {.p_id = "46", .country = country}, [](const auto& found)
//       { … });
//   });
//
// Every request calls its handler once, from the event loop, unless `owner` is destroyed before. A silent
// service fails it after 4 s. The address of the service comes from endpoints.ini; without one all requests
// fail at once.
#pragma once
#include "platform/api.h"
#include "web/Records.h"
#include <QObject>
#include <functional>
#include <optional>

class QJsonArray;

class VC_API QorvServerController : public QObject {
    Q_OBJECT
public:
    using Done = std::function<void(bool success)>;
    // Without a value if the request failed.
    using Releases = std::optional<QList<ReturnDetialInfo>>;

    static QorvServerController* getInstance();

    // Whether there is a service to ask.
    static bool isSetUp();

    // Fetches the lists of countries, categories, systems and download types. Once all are there, further
    // calls send nothing.
    void init(QObject* owner, Done done);
    // Fetches the products of the attached devices, which getDeviceBasicInfo() looks up.
    void updateDeviceList(QObject* owner, const QStringList& devicePaths, Done done);
    // Without a value before init() has succeeded.
    std::optional<SupportProductInfo> getDeviceBasicInfo(const QString& devicePath) const;
    void sendRequestForDownloadInfo(QObject* owner, const DOWNLOAD_INFO_REQUEST& request,
                                    std::function<void(const Releases&)> done);
    // The same for the releases that suit this computer and a user's language ("de-DE"). Calls init() first;
    // if that fails, neither restricts the answer.
    void requestSuitableReleases(QObject* owner, DOWNLOAD_INFO_REQUEST request, const QString& languageTag,
                                 std::function<void(const Releases&)> done);

    // The values of DOWNLOAD_INFO_REQUEST for a language tag ("de-DE") and for a version of the operating
    // system ("11"); empty if the catalogue does not know them.
    QString exchangeLanguageToCountryId(const QString& languageTag) const;
    QString exchangeX64OsId(const QString& systemVersion) const;
    // The value for this computer's system; empty if the catalogue does not list it.
    QString ownSystemId() const;

    // The part of a device path that names the product, such as "vid_1234&pid_abcd"; empty if there is none.
    static QString extractDeviceKey(const QString& devicePath);

    // ---- Which release is newer (ReleaseChoice.cpp)

    // 1 if `a` is newer, -1 if `b` is, otherwise 0. 1.2.0 is newer than 1.2.
    static int versionCompare(const QString& a, const QString& b);
    // Keeps the newest release of each product, with the sub-categories telling the products apart. To ask
    // for one sub-category, drop the others first: 180 and 181 count as the same product.
    static QList<ReturnDetialInfo> filterLatestDownloads(const QList<ReturnDetialInfo>& releases);
    // The newest release in exactly this sub-category that has a package, if it is newer than
    // `installedVersion`. The service also returns the neighbouring sub-categories, which are other products.
    static std::optional<ReturnDetialInfo> newerRelease(QList<ReturnDetialInfo> releases,
                                                        const QString& subCategory,
                                                        const QString& installedVersion);

signals:
    // For the main window to emit when updateDeviceList() has succeeded.
    void initFinished();

private:
    struct Lists {
        QList<CountryInfo> countries;
        QList<BigClassInfo> categories;
        QList<SmallClassInfo> subCategories;
        QList<SupportOsTypeInfo> systems;
        QList<DownloadTypeInfo> downloadTypes;
        QList<SupportProductInfo> products;
    };
    struct ListQuery;

    QorvServerController() = default;
    void fetchList(QObject* owner, std::size_t index, const Done& done);

    Lists m_lists;
    bool m_initialised = false;
};
