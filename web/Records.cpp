#include "web/Records.h"

#include <QJsonArray>
#include <QVariant>
#include <vector>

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

} // namespace

template <class Record>
QList<Record> parseRecords(const QJsonArray& array)
{
    QList<Record> records;
    for (const QJsonValue value : array) {
        Record record;
        for (const auto& [name, member] : FIELDS<Record>) record.*member = value[name].toVariant().toString();
        records << record;
    }
    return records;
}

template QList<CountryInfo> parseRecords(const QJsonArray&);
template QList<BigClassInfo> parseRecords(const QJsonArray&);
template QList<SmallClassInfo> parseRecords(const QJsonArray&);
template QList<SupportOsTypeInfo> parseRecords(const QJsonArray&);
template QList<DownloadTypeInfo> parseRecords(const QJsonArray&);
template QList<SupportProductInfo> parseRecords(const QJsonArray&);
template QList<ReturnDetialInfo> parseRecords(const QJsonArray&);
