#include "web/QorvServerController.h"

#include "platform/products/catalogue.h"
#include "ui/AutoLogger.h"
#include "ui/Endpoints.h"
#include "ui/SettingsGroup.h"
#include "ui/WebRequest.h"
#include <QDateTime>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>
#include <QTimer>
#include <QUuid>

namespace {

constexpr char CATALOGUE_SCRIPT[] = "software_api.php";

QString address()
{
    // Whoever tests the service sets its whole address by hand.
    const QString test = SettingsGroup({}, "ServerInfo").get("API_SERVER", "");
    if (!test.isEmpty()) return test;
    const QString host = Endpoints::value("WebApi/Address");
    return host.isEmpty() ? host : host + "/software/" + CATALOGUE_SCRIPT;
}

// Passes on the array that the service returns, or nothing after a failure.
void send(QObject* owner, vc::fetch::Request request,
          std::function<void(const std::optional<QJsonArray>&)> done)
{
    if (request.url.empty()) {
        QTimer::singleShot(0, owner, [done = std::move(done)] { done({}); });
        return;
    }
    request.totalTimeout = std::chrono::seconds(4);
    auto* reply = new WebRequest(std::move(request), owner);
    QObject::connect(reply, &WebRequest::finished, owner, [done = std::move(done)](const auto& result) {
        if (!result.ok()) {
            qWarning() << "The software catalogue did not answer:" << result.message.c_str();
            return done({});
        }
        // A login page of a public network must not pass for an empty list.
        const auto json = QJsonDocument::fromJson(QByteArray::fromStdString(result.body));
        if (!json.isArray()) qWarning("The software catalogue's answer is not a list.");
        done(json.isArray() ? std::optional(json.array()) : std::nullopt);
    });
}

std::string multipart(const DOWNLOAD_INFO_REQUEST& request, const QString& boundary)
{
    const std::pair<const char*, QString> fields[] = {{"quorvane_api", request.api},
                                                      {"os", request.os},
                                                      {"p_id", request.p_id},
                                                      {"p_model", request.p_model},
                                                      {"type_os", request.type_os},
                                                      {"show_beta", request.show_beta},
                                                      {"country", request.country},
                                                      {"p_category", request.p_category},
                                                      {"p_category_s", request.p_category_s},
                                                      {"show_download", request.show_download}};
    QString body;
    for (const auto& [name, value] : fields)
        if (!value.isEmpty())
            body += "--" + boundary + "\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" +
                    value + "\r\n";
    return (body + "--" + boundary + "--\r\n").toStdString();
}

} // namespace

struct QorvServerController::ListQuery {
    const char* name;
    void (*store)(Lists& lists, const QJsonArray& array);

    template <auto list>
    static void fill(Lists& lists, const QJsonArray& array)
    {
        using Records = std::remove_reference_t<decltype(lists.*list)>;
        lists.*list = parseRecords<typename Records::value_type>(array);
    }
};

QorvServerController* QorvServerController::getInstance()
{
    static QorvServerController instance;
    return &instance;
}

bool QorvServerController::isSetUp()
{
    return !address().isEmpty();
}

void QorvServerController::init(QObject* owner, Done done)
{
    const AutoLogger trace("QorvServerController::init");
    if (m_initialised)
        QTimer::singleShot(0, owner, [done = std::move(done)] { done(true); });
    else
        fetchList(owner, 0, done);
}

void QorvServerController::fetchList(QObject* owner, std::size_t index, const Done& done)
{
    static constexpr ListQuery QUERIES[] = {{"country", ListQuery::fill<&Lists::countries>},
                                            {"p_category", ListQuery::fill<&Lists::categories>},
                                            {"p_category_s", ListQuery::fill<&Lists::subCategories>},
                                            {"os", ListQuery::fill<&Lists::systems>},
                                            {"show_download", ListQuery::fill<&Lists::downloadTypes>}};
    if (index == std::size(QUERIES)) {
        m_initialised = true;
        return done(true);
    }
    // The time keeps caches from answering.
    const QString query = QString("?quorvane_api=tapewell_show_info&%1=show&v=%2")
                              .arg(QUERIES[index].name)
                              .arg(QDateTime::currentSecsSinceEpoch());
    const QString script = address();
    const std::string url = script.isEmpty() ? std::string() : (script + query).toStdString();
    send(owner, {.url = url}, [=, this](const std::optional<QJsonArray>& array) {
        if (!array) return done(false);
        QUERIES[index].store(m_lists, *array);
        fetchList(owner, index + 1, done);
    });
}

void QorvServerController::updateDeviceList(QObject* owner, const QStringList& devicePaths, Done done)
{
    const AutoLogger trace("QorvServerController::updateDeviceList");
    QJsonArray keys;
    for (const QString& path : devicePaths)
        if (const QString key = extractDeviceKey(path); !key.isEmpty()) keys << key;
    if (keys.isEmpty()) {
        QTimer::singleShot(0, owner, [done = std::move(done)] { done(false); });
        return;
    }
    const QByteArray body = QJsonDocument(QJsonObject{{"d_pnpid", keys}}).toJson();
    const QString url = address().replace(CATALOGUE_SCRIPT, "p_info_api.php");
    send(owner, {.url = url.toStdString(), .body = body.toStdString()},
         [this, done = std::move(done)](const std::optional<QJsonArray>& array) {
             if (!array) return done(false);
             m_lists.products.clear();
             for (SupportProductInfo& product : parseRecords<SupportProductInfo>(*array)) {
                 m_lists.products << product;
                 for (const auto& alias : vc::products::catalogueAliases) {
                     if (product.d_pnpid.compare(QLatin1String(alias.listed), Qt::CaseInsensitive) != 0)
                         continue;
                     m_lists.products << product;
                     m_lists.products.last().d_pnpid = alias.device;
                 }
             }
             done(true);
         });
}

std::optional<SupportProductInfo> QorvServerController::getDeviceBasicInfo(const QString& devicePath) const
{
    const AutoLogger trace("QorvServerController::getDeviceBasicInfo");
    const QString key = extractDeviceKey(devicePath);
    if (m_initialised && !key.isEmpty())
        for (const SupportProductInfo& product : m_lists.products)
            if (product.d_pnpid.compare(key, Qt::CaseInsensitive) == 0) return product;
    return {};
}

void QorvServerController::sendRequestForDownloadInfo(QObject* owner, const DOWNLOAD_INFO_REQUEST& request,
                                                      std::function<void(const Releases&)> done)
{
    const AutoLogger trace("QorvServerController::sendRequestForDownloadInfo");
    const QString boundary = "----------" + QUuid::createUuid().toString();
    send(owner,
         {.url = address().toStdString(),
          .headers = {{"Content-Type", "multipart/form-data; boundary=" + boundary.toStdString()}},
          .body = multipart(request, boundary)},
         [done = std::move(done)](const std::optional<QJsonArray>& array) {
             if (!array) return done({});
             auto releases = parseRecords<ReturnDetialInfo>(*array);
             for (ReturnDetialInfo& release : releases) {
                 if (release.download_ftp.isEmpty()) release.download_ftp = release.download_global;
                 if (release.download_global.isEmpty()) release.download_global = release.download_ftp;
             }
             done(releases);
         });
}

void QorvServerController::requestSuitableReleases(QObject* owner, DOWNLOAD_INFO_REQUEST request,
                                                   const QString& languageTag,
                                                   std::function<void(const Releases&)> done)
{
    init(owner, [=, this, done = std::move(done)](bool answered) mutable {
        request.os = ownSystemId();
        // Without a system, the answer would list the releases for all of them.
        if (request.os.isEmpty()) return done(answered ? Releases(QList<ReturnDetialInfo>()) : Releases());
        request.country = exchangeLanguageToCountryId(languageTag);
        sendRequestForDownloadInfo(owner, request, std::move(done));
    });
}

QString QorvServerController::exchangeLanguageToCountryId(const QString& languageTag) const
{
    const QString region = languageTag.section('-', -1).toLower();
    for (const CountryInfo& country : m_lists.countries)
        if (!country.country_abb.isEmpty() && region.contains(country.country_abb))
            return country.country_abb;
    return {};
}

QString QorvServerController::exchangeX64OsId(const QString& systemVersion) const
{
    if (systemVersion.isEmpty()) return {};
    for (const SupportOsTypeInfo& system : m_lists.systems)
        if (system.os.contains(systemVersion) && (systemVersion == "11" || system.os.contains("x64")))
            return system.id;
    return {};
}

QString QorvServerController::ownSystemId() const
{
    // Debian's "12" alone would also find "Windows Server 2012 x64".
    for (const SupportOsTypeInfo& system : m_lists.systems)
        if (system.os.contains(QSysInfo::productType(), Qt::CaseInsensitive) &&
            system.os.contains(QSysInfo::productVersion()))
            return system.id;
    return {};
}

QString QorvServerController::extractDeviceKey(const QString& devicePath)
{
    for (const char* pattern :
         {"ven_[0-9a-f]+&dev_[0-9a-f]+&subsys_[0-9a-f]+", "ven_[0-9a-f]+&dev_[0-9a-f]+",
          "vid_[0-9a-f]+&pid_[0-9a-f]+&subsys_[0-9a-f]+", "vid_[0-9a-f]+&pid_[0-9a-f]+"}) {
        const QRegularExpression key(pattern, QRegularExpression::CaseInsensitiveOption);
        if (const auto match = key.match(devicePath); match.hasMatch()) return match.captured();
    }
    return {};
}
