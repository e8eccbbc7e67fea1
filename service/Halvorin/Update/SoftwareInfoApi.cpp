#include "service/Halvorin/Update/SoftwareInfoApi.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include "ui/WebRequest.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocale>
#include <QTimer>
#include <QVersionNumber>

namespace {

// Normalised, so that 1.0.6.0 is not newer than 1.0.6.
QVersionNumber versionOf(const QString& text)
{
    return QVersionNumber::fromString(text).normalized();
}

} // namespace

void SoftwareInfoApi::requestLatestApp(const QString& currentVersion)
{
    const bool developer = ConfigRepository::instance().isShowDevConsole();
    const QString address = Endpoints::value(developer ? "WebApi/TestAddress" : "WebApi/Address");
    if (address.isEmpty()) {
        QTimer::singleShot(0, this, [this] { emit requestFailed(uiText("LAB_WEB_NO_SERVICE")); });
        return;
    }
    auto* request = new WebRequest(
        {.url = address.toStdString() + "/software/software_api.php",
         .headers = {vc::fetch::formType},
         .body = vc::fetch::form({{"os", "6"}, {"p_id", "61"}, {"quorvane_api", "tapewell_express"}})},
        this);
    connect(request, &WebRequest::finished, this, [this, currentVersion](const vc::fetch::Result& result) {
        if (result.ok()) return parseSoftwareInfo(QByteArray::fromStdString(result.body), currentVersion);
        qWarning() << "[SoftwareInfoApi] The request failed:" << result.message.c_str();
        emit requestFailed(WebRequest::describe(result));
    });
}

QString SoftwareInfoApi::getCountry()
{
    const QString code = QLocale::territoryToCode(QLocale().territory()).toLower();
    if (QStringList{"cn", "hk", "mo"}.contains(code)) return "cn";
    const QStringList known{"tw", "jp", "kr", "de", "fr", "es", "th", "gb", "us", "ru"};
    return known.contains(code) ? code : "others";
}

void SoftwareInfoApi::parseSoftwareInfo(const QByteArray& reply, const QString& currentVersion)
{
    qDebug() << "[SoftwareInfoApi][Software Server Info]" << reply;
    const QJsonDocument document = QJsonDocument::fromJson(reply);
    // A login page of a public network must not pass for "no update".
    if (!document.isArray()) {
        emit requestFailed(uiText("LAB_WEB_BAD_REPLY"));
        return;
    }
    const QString country = getCountry();
    QVersionNumber newest = versionOf(currentVersion);
    QStringList info;
    for (const QJsonValue release : document.array()) {
        const auto text = [&](const char* key) { return release[key].toString(); };
        const bool hasPackage = !text("download_global").isEmpty() || !text("download_ftp").isEmpty();
        if (!hasPackage || !text("country").contains(country) || versionOf(text("version")) <= newest)
            continue;
        newest = versionOf(text("version"));
        info = {text("version"), text("download_global"), text("download_ftp"), text("description")};
    }
    emit requestLatestAppResult(!info.isEmpty(), info);
}
