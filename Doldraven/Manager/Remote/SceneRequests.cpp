// The requests about scenes and the sources in them.
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Remote/IRemoteStudio.h"
#include "Doldraven/Manager/Remote/RemoteInputs.h"
#include "Doldraven/Manager/Remote/RemoteRequests.h"
#include <QUuid>

namespace RemoteRequests {
namespace {

const CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

QJsonObject describeCurrent(const QString& which, const QString& sceneId)
{
    if (sceneId.isEmpty()) return {{which + "Name", QJsonValue::Null}, {which + "Uuid", QJsonValue::Null}};
    return {{which + "Name", scenes().getSceneName(sceneId)}, {which + "Uuid", sceneId}};
}

QJsonObject merged(QJsonObject first, const QJsonObject& second)
{
    for (auto field = second.begin(); field != second.end(); ++field) first[field.key()] = field.value();
    return first;
}

} // namespace

QJsonArray describeScenes()
{
    QJsonArray array;
    for (const QString& id : scenes().getSceneOrder()) {
        QJsonObject scene = describeCurrent("scene", id);
        scene["sceneIndex"] = array.size();
        array.append(scene);
    }
    return array;
}

RemoteResponse getSceneList(const Context& context)
{
    QJsonObject data = merged(describeCurrent("currentProgramScene", scenes().getCurrenMainGraphId()),
                              describeCurrent("currentPreviewScene", context.studio.previewSceneId()));
    data["scenes"] = describeScenes();
    return data;
}

RemoteResponse getCurrentProgramScene(const Context&)
{
    const QString id = scenes().getCurrenMainGraphId();
    return merged(describeCurrent("scene", id), describeCurrent("currentProgramScene", id));
}

RemoteResponse setCurrentProgramScene(const Context& context)
{
    if (!context.studio.setCurrentSceneBySceneId(requireScene(context.data)))
        return {RemoteResponse::ActionFailed, "the scene is not available"};
    return {};
}

RemoteResponse getCurrentPreviewScene(const Context& context)
{
    const QString id = context.studio.previewSceneId();
    if (id.isEmpty()) return {RemoteResponse::NoDirectorMode, "director mode is off"};
    return merged(describeCurrent("scene", id), describeCurrent("currentPreviewScene", id));
}

RemoteResponse setCurrentPreviewScene(const Context& context)
{
    const QString id = requireScene(context.data);
    if (context.studio.previewSceneId().isEmpty())
        return {RemoteResponse::NoDirectorMode, "director mode is off"};
    if (!context.studio.setPreviewSceneBySceneId(id))
        return {RemoteResponse::ActionFailed, "the scene is not available"};
    return {};
}

// Scenes have fixed names, so the client learns which one it got.
RemoteResponse createScene(const Context& context)
{
    const QString id = QUuid::createUuid().toString();
    if (!context.studio.createSceneBySceneName(id))
        return {RemoteResponse::CreationFailed, "there is no room for another scene"};
    return describeCurrent("scene", id);
}

RemoteResponse removeScene(const Context& context)
{
    if (!context.studio.removeSceneBySceneId(requireScene(context.data)))
        return {RemoteResponse::ActionFailed, "the last scene cannot be removed"};
    return {};
}

// Scene items

namespace {

struct Item {
    SceneEditor scene;
    OrderedSourceInfo source;
};

Item requireItem(const QJsonObject& data)
{
    const SceneEditor scene(requireScene(data));
    const auto source = scene.find(requireText(data, "sceneItemId"));
    if (!source) throw RemoteResponse(RemoteResponse::NotFound, "scene item not found");
    return {scene, *source};
}

QSize ownSizeOf(const Item& item)
{
    const GraphVideoSourceInfo info = item.scene.graph()->videoSources().value(item.source.strDeviceId);
    return {std::max(info.nWidth, 1), std::max(info.nHeight, 1)};
}

QJsonObject describeTransform(const Item& item)
{
    const QRect rect = SceneEditor::rectOf(item.source);
    const QSize own = ownSizeOf(item);
    return {{"positionX", rect.x()},
            {"positionY", rect.y()},
            {"scaleX", double(rect.width()) / own.width()},
            {"scaleY", double(rect.height()) / own.height()},
            {"width", rect.width()},
            {"height", rect.height()},
            {"sourceWidth", own.width()},
            {"sourceHeight", own.height()}};
}

RemoteResponse outcome(bool success)
{
    return success ? RemoteResponse() : RemoteResponse(RemoteResponse::ActionFailed, "the source refused");
}

} // namespace

RemoteResponse getSceneItemList(const Context& context)
{
    const SceneEditor scene(requireScene(context.data));
    QJsonArray items;
    for (const OrderedSourceInfo& source : scene.sources())
        items.append(QJsonObject{{"sceneItemId", source.strDeviceId},
                                 {"sceneItemIndex", items.size()},
                                 {"sceneItemEnabled", !SceneEditor::isHidden(source)},
                                 {"sceneItemTransform", describeTransform({scene, source})},
                                 {"sourceName", scene.nameOf(source)},
                                 {"sourceUuid", source.strDeviceId},
                                 {"sourceType", "OBS_SOURCE_TYPE_INPUT"},
                                 {"inputKind", RemoteInput::kindOf(source.type)},
                                 {"isGroup", false}});
    return QJsonObject{{"sceneItems", items}};
}

RemoteResponse setSceneItemEnabled(const Context& context)
{
    const Item item = requireItem(context.data);
    const bool enabled = requireBool(context.data, "sceneItemEnabled");
    return outcome(item.scene.setHidden(item.source.strDeviceId, !enabled));
}

// Index 0 is at the back.
RemoteResponse setSceneItemIndex(const Context& context)
{
    const Item item = requireItem(context.data);
    const double index = requireNumber(context.data, "sceneItemIndex");
    QStringList frontToBack;
    for (const OrderedSourceInfo& source : item.scene.sources()) frontToBack.prepend(source.strDeviceId);
    if (!(index >= 0 && index < frontToBack.size())) return {RemoteResponse::InvalidField, "sceneItemIndex"};
    frontToBack.move(frontToBack.indexOf(item.source.strDeviceId), frontToBack.size() - 1 - int(index));
    return outcome(item.scene.reorder(frontToBack));
}

// Clients may send back all that they received, so the measured sizes are ignored. Of the protocol's other
// fields, such as the rotation, the client learns that they are unsupported, and the rest is applied.
RemoteResponse setSceneItemTransform(const Context& context)
{
    static const QStringList settable{"positionX", "positionY", "scaleX", "scaleY"};
    const Item item = requireItem(context.data);
    const QJsonObject wanted = requireObject(context.data, "sceneItemTransform");
    QJsonObject transform = describeTransform(item);
    QStringList unsupported;
    bool changes = false;
    for (const QString& field : wanted.keys()) {
        if (!transform.contains(field)) {
            unsupported << field;
            continue;
        }
        if (!wanted[field].isDouble()) return {RemoteResponse::InvalidField, "sceneItemTransform." + field};
        transform[field] = wanted[field];
        changes |= settable.contains(field);
    }
    const QString note = unsupported.isEmpty() ? QString() : "unsupported: " + unsupported.join(", ");
    if (!changes && !unsupported.isEmpty()) return {RemoteResponse::InvalidField, note};
    const QSize own = ownSizeOf(item);
    const QRectF rect(transform["positionX"].toDouble(), transform["positionY"].toDouble(),
                      transform["scaleX"].toDouble() * own.width(),
                      transform["scaleY"].toDouble() * own.height());
    constexpr int farthest = 1 << 16;
    if (rect.isEmpty() || !QRectF(-farthest, -farthest, 2 * farthest, 2 * farthest).contains(rect))
        return {RemoteResponse::InvalidField, "sceneItemTransform"};
    RemoteResponse response = outcome(item.scene.place(item.source.strDeviceId, rect.toRect()));
    if (response.code == RemoteResponse::Success) response.comment = note;
    return response;
}

} // namespace RemoteRequests
