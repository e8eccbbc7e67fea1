#include "Doldraven/UiController/Account/LoginRules.h"
#include "Doldraven/Util/EmailAddress.h"
#include <QRegularExpression>

bool LoginRules::isEmailAddress(const QString& text)
{
    static const QRegularExpression address("^" + EMAIL_ADDRESS + "$",
                                            QRegularExpression::CaseInsensitiveOption);
    return address.match(text).hasMatch();
}

bool LoginRules::isPassword(const QString& text)
{
    return text.size() >= shortestPassword && text.size() <= longestPassword;
}

bool LoginRules::isComplete(const NewAccount& account)
{
    return !account.name.isEmpty() && isPassword(account.password);
}
