// The installed stickers. Each is a sub-folder with an index.json, which names the picture for the panel and
// the encrypted file for the SDK:
//
//   {"effect": {"name": "Cat", "name-term": "LAB_EFFECT_MODEL_CAT01", "icon": "icon.png",
//               "effect-file": "cat.effect"}}
#pragma once
#include <QDir>

struct Sticker {
    QString id;     // the name of its folder
    QString textId; // or the name itself, if there is no such text
    QString icon, file;
};

// In alphabetical order. Folders without a readable index.json or without an effect file are left out.
QList<Sticker> installedStickers(const QDir& folder);

// Finds a sticker by a path that may come from another installation: only the last folder and the file count.
const Sticker* findSticker(const QList<Sticker>& stickers, const QString& file);
