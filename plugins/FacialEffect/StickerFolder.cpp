#include "plugins/FacialEffect/StickerFolder.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"
#include <QJsonDocument>
#include <QJsonObject>

QList<Sticker> installedStickers(const QDir& folder)
{
    QList<Sticker> stickers;
    for (const QString& id :
         folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name | QDir::IgnoreCase)) {
        const QDir sticker(folder.filePath(id));
        QFile index(sticker.filePath("index.json"));
        if (!index.open(QIODevice::ReadOnly)) continue;
        const QJsonObject effect = QJsonDocument::fromJson(index.readAll())["effect"].toObject();
        const QString file = effect["effect-file"].toString();
        if (file.isEmpty()) {
            UI_LOG(Warning) << "No effect file is named in" << index.fileName();
            continue;
        }
        const QString term = effect["name-term"].toString();
        stickers << Sticker{id, uiText(term) != term ? term : effect["name"].toString(),
                            sticker.filePath(effect["icon"].toString()), sticker.filePath(file)};
    }
    return stickers;
}

const Sticker* findSticker(const QList<Sticker>& stickers, const QString& file)
{
    const auto lastNames = [](const QString& path) { return path.section('/', -2); };
    const auto found = std::ranges::find(stickers, lastNames(file),
                                         [&](const Sticker& sticker) { return lastNames(sticker.file); });
    return found == stickers.end() ? nullptr : &*found;
}
