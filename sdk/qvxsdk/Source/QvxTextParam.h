// Text as a source: what is written and how, and the fonts to write it in.
#pragma once
#include <qvxsdk/QvxBackground.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source {

struct QVXSDK_API QvxTextParam {
    QvxResolution mSize; // of the image; the text wraps at its width
    QvxString mText;
    QvxString mFontFamily;
    int mFontSize = 32; // points
    QvxColor mTextColor{255, 255, 255, 255};
    bool mOutline = false;
    QvxColor mOutlineColor{255, 255, 255, 255};
    QvxString mFontStyle;
    int mHorizontalAlignment = 0; // 0 left, 1 centre, 2 right
    int mVerticalAlignment = 0;   // 0 top, 1 centre, 2 bottom

    QvxResult getTextImage(QvxImage& image) const; // IMAGE_FORMAT_BGRA in mSize
    void getTextSize(int& width, int& height) const;
};

struct QVXSDK_API QvxTextFontInfo {
    QvxString mFamily;
    QvxWString mLocalizedFamily;
    QvxList<QvxString> mFaces;

    static QvxList<QvxTextFontInfo> getFonts();
};

} // namespace QVXSDK::Source
