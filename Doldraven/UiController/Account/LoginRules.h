// Checks what the user enters in the login dialog. Plain functions: no widget, no service.
#pragma once
#include <QDate>
#include <QString>

namespace LoginRules {

inline constexpr int longestName = 50;
inline constexpr int shortestPassword = 6;
inline constexpr int longestPassword = 20;

struct NewAccount {
    QString name;
    QString password;
    QString country; // a key of CorvellCloud::m_mapCountry
    QDate birthday;  // invalid if the user keeps it private
};

bool isEmailAddress(const QString& text);
bool isPassword(const QString& text);
bool isComplete(const NewAccount& account);

} // namespace LoginRules
