#include "ui/PlainText.h"
#include <QRegularExpression>
#include <QTextDocumentFragment>

QString plainText(const QString& notes)
{
    static const QRegularExpression markup("</?[a-z][^>]*>|&#?\\w+;",
                                           QRegularExpression::CaseInsensitiveOption);
    if (!notes.contains(markup)) return notes;
    // Qt takes every "<" for a tag and drops what follows it.
    static const QRegularExpression lessThan("<(?![a-z/!])", QRegularExpression::CaseInsensitiveOption);
    return QTextDocumentFragment::fromHtml(QString(notes).replace(lessThan, "&lt;")).toPlainText();
}
