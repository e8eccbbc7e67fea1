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
    // The conversion drops the marks of lists.
    static const QRegularExpression listItem("(<li(?:\\s[^>]*)?>\\s*(?:<p[^>]*>)?)",
                                             QRegularExpression::CaseInsensitiveOption);
    const QString html = QString(notes).replace(lessThan, "&lt;").replace(listItem, "\\1• ");
    return QTextDocumentFragment::fromHtml(html).toPlainText();
}
