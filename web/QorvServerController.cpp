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
#include <QVersionNumber>

namespace {

template <class Record>
struct Field {
    const char* name;
    QString Record::*member;
};

template <class Record>
const std::vector<Field<Record>> FIELDS;
template <>
const std::vector<Field<CountryInfo>> FIELDS<CountryInfo>{{"id", &CountryInfo::id},
                                                          {"country_abb", &CountryInfo::country_abb},
                                                          {"country_name", &CountryInfo::country_name}};
template <>
const std::vector<Field<BigClassInfo>> FIELDS<BigClassInfo>{
    {"id", &BigClassInfo::id}, {"category", &BigClassInfo::category}, {"date", &BigClassInfo::date}};
template <>
const std::vector<Field<SmallClassInfo>> FIELDS<SmallClassInfo>{{"id", &SmallClassInfo::id},
                                                                {"category_s", &SmallClassInfo::category_s},
                                                                {"date", &SmallClassInfo::date}};
template <>
const std::vector<Field<SupportOsTypeInfo>> FIELDS<SupportOsTypeInfo>{{"id", &SupportOsTypeInfo::id},
                                                                      {"os", &SupportOsTypeInfo::os}};
template <>
const std::vector<Field<DownloadTypeInfo>> FIELDS<DownloadTypeInfo>{
    {"id", &DownloadTypeInfo::id}, {"show_d_name", &DownloadTypeInfo::show_d_name}};
template <>
const std::vector<Field<SupportProductInfo>> FIELDS<SupportProductInfo>{
    {"id", &SupportProductInfo::id},           {"p_name", &SupportProductInfo::p_name},
    {"p_model", &SupportProductInfo::p_model}, {"web_url", &SupportProductInfo::web_url},
    {"d_pnpid", &SupportProductInfo::d_pnpid}, {"img", &SupportProductInfo::img},
    {"img_cn", &SupportProductInfo::img_cn}};
template <>
const std::vector<Field<ReturnDetialInfo>> FIELDS<ReturnDetialInfo>{
    {"version", &ReturnDetialInfo::version},
    {"os", &ReturnDetialInfo::os},
    {"description", &ReturnDetialInfo::description},
    {"download_global", &ReturnDetialInfo::download_global},
    {"download_ftp", &ReturnDetialInfo::download_ftp},
    {"zip_name", &ReturnDetialInfo::zip_name},
    {"url", &ReturnDetialInfo::url},
    {"show_download", &ReturnDetialInfo::show_download},
    {"show_date", &ReturnDetialInfo::show_date},
    {"p_id", &ReturnDetialInfo::p_id},
    {"p_name", &ReturnDetialInfo::p_name},
    {"p_model", &ReturnDetialInfo::p_model},
    {"force_version", &ReturnDetialInfo::force_version},
    {"p_category", &ReturnDetialInfo::p_category},
    {"p_category_s", &ReturnDetialInfo::p_category_s},
    {"country", &ReturnDetialInfo::country},
    {"type_os", &ReturnDetialInfo::type_os},
    {"show_beta", &ReturnDetialInfo::show_beta},
    {"teach_url", &ReturnDetialInfo::teach_url}};

template <class Record>
QList<Record> parse(const QJsonArray& array)
{
    QList<Record> records;
    for (const QJsonValue value : array) {
        Record record;
        for (const auto& [name, member] : FIELDS<Record>) record.*member = value[name].toVariant().toString();
        records << record;
    }
    return records;
}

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
    static constexpr ListQuery QUERIES[] = {
        {"country",
         [](Lists& lists, const QJsonArray& array) { lists.countries = parse<CountryInfo>(array); }},
        {"p_category",
         [](Lists& lists, const QJsonArray& array) { lists.categories = parse<BigClassInfo>(array); }},
        {"p_category_s",
         [](Lists& lists, const QJsonArray& array) { lists.subCategories = parse<SmallClassInfo>(array); }},
        {"os",
         [](Lists& lists, const QJsonArray& array) { lists.systems = parse<SupportOsTypeInfo>(array); }},
        {"show_download",
         [](Lists& lists, const QJsonArray& array) { lists.downloadTypes = parse<DownloadTypeInfo>(array); }},
    };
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
             for (SupportProductInfo& product : parse<SupportProductInfo>(*array)) {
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
             auto releases = parse<ReturnDetialInfo>(*array);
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
    init(owner, [=, this, done = std::move(done)](bool) mutable {
        request.os = ownSystemId();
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

int QorvServerController::versionCompare(const QString& a, const QString& b)
{
    const int order = QVersionNumber::compare(QVersionNumber::fromString(a), QVersionNumber::fromString(b));
    return (order > 0) - (order < 0);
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

QList<ReturnDetialInfo> QorvServerController::filterLatestDownloads(const QList<ReturnDetialInfo>& releases)
{
    // Categories of 30 and more hold one product per ten numbers; the others tell products apart by their id.
    const auto product = [](const ReturnDetialInfo& release) {
        const int category = release.p_category_s.toInt();
        return category < 30 ? release.p_id : QString::number(category / 10 % 1000);
    };
    QList<ReturnDetialInfo> latest;
    for (const auto& [first, last] : {std::pair(20, 29), std::pair(10, 19), std::pair(30, INT_MAX)}) {
        QList<ReturnDetialInfo> kept;
        for (const ReturnDetialInfo& release : releases) {
            if (const int category = release.p_category_s.toInt(); category < first || category > last)
                continue;
            const auto older = std::ranges::find(kept, product(release), product);
            if (older != kept.end()) {
                if (versionCompare(release.version, older->version) != 1) continue;
                kept.erase(older);
            }
            kept << release;
        }
        latest << kept;
    }
    return latest;
}

std::optional<ReturnDetialInfo> QorvServerController::newerRelease(QList<ReturnDetialInfo> releases,
                                                                   const QString& subCategory,
                                                                   const QString& installedVersion)
{
    releases.removeIf([&](const auto& release) {
        return release.p_category_s != subCategory || release.download_global.isEmpty();
    });
    const QList<ReturnDetialInfo> latest = filterLatestDownloads(releases);
    const auto newer = std::ranges::find_if(latest, [&](const ReturnDetialInfo& release) {
        return versionCompare(release.version, installedVersion) == 1;
    });
    return newer == latest.end() ? std::nullopt : std::optional(*newer);
}
