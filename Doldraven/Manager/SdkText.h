// Conversions between QString and the SDK's strings.
#pragma once
#include <QString>
#include <qvxsdk/QvxString.h>

inline QString toQString(const QVXSDK::QvxString& text)
{
    return QString::fromUtf8(text.getString());
}

inline QString toQString(const QVXSDK::QvxWString& text)
{
    return QString::fromWCharArray(text.getString());
}

inline QVXSDK::QvxString toQvxString(const QString& text)
{
    QVXSDK::QvxString result;
    result.setString(text.toUtf8().constData());
    return result;
}

inline QVXSDK::QvxWString toQvxWString(const QString& text)
{
    QVXSDK::QvxWString result;
    result.setString(text.toStdWString().c_str());
    return result;
}
