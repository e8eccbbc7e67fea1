// Asks the maker's software web API whether there is a newer release of the service.
// Every request ends in exactly one of the two signals, never before requestLatestApp() has returned.
#pragma once
#include <QObject>
#include <QStringList>

class SoftwareInfoApi : public QObject {
    Q_OBJECT
public:
    // The entries of a positive result, in order.
    enum InfoField { Version, DownloadGlobal, DownloadFtp, Description };

    using QObject::QObject;

    void requestLatestApp(const QString& currentVersion);

    // The user's country as the API names it: a lower-case code, or "others".
    static QString getCountry();

signals:
    void requestLatestAppResult(bool haveLatest, const QStringList& info);
    // `reason` is a sentence for the user.
    void requestFailed(const QString& reason);

private:
    void parseSoftwareInfo(const QByteArray& reply, const QString& currentVersion);
};
