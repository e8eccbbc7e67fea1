// The records of the maker's software catalogue, as it sends them. All fields are text and named like their
// JSON members; those that the service leaves out are empty.
#pragma once
#include <QList>
#include <QString>

class QJsonArray;

struct CountryInfo {
    QString id, country_abb, country_name;
};

struct BigClassInfo {
    QString id, category, date;
};

struct SmallClassInfo {
    QString id, category_s, date;
};

struct SupportOsTypeInfo {
    QString id, os;
};

// A kind of download, such as a driver or a manual.
struct DownloadTypeInfo {
    QString id, show_d_name;
};

// A product that has releases. d_pnpid is its device key, see QorvServerController::extractDeviceKey().
struct SupportProductInfo {
    QString id, p_name, p_model, web_url, d_pnpid, img, img_cn;
};

// A release. Its package has two addresses, the second one for China; if the service names only one, both
// fields hold it.
struct ReturnDetialInfo {
    QString version, os, description, download_global, download_ftp, zip_name, url, show_download, show_date,
        p_id, p_name, p_model, force_version, p_category, p_category_s, country, type_os, show_beta,
        teach_url;

    // The address for users of a language such as "zh_CN".
    const QString& packageFor(const QString& language) const
    {
        return language == "zh_CN" ? download_ftp : download_global;
    }
};

// Which releases to ask for. Empty fields do not restrict the answer.
struct DOWNLOAD_INFO_REQUEST {
    QString os = {}, p_id = {}, p_model = {}, type_os = {}, show_beta = {}, country = {}, p_category = {},
            p_category_s = {}, show_download = {};
    QString api = "tapewell";
};

// The records of an answer: one of the catalogue's types above.
template <class Record>
QList<Record> parseRecords(const QJsonArray& array);
