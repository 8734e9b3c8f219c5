/*
 * Shows previews of an entity's baked resource and works out where the baked file lies. A draw
 * goes through PreRender, Render for each instance and PostRender: the first clears the marks, the
 * second creates or updates a preview and marks it, the third drops those left unmarked. Previews
 * are kept under their path of ids, so each instance of a map has its own.
 */
#include "mapdoc/bakedlighting/bakeresource.h"

#include "common/contentpaths.h"
#include "entity2/keyvalues.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/nodedrawing.h"
#include "morv0/parse.h"

std::unique_ptr<CBaseHelper> CreateBakeResourceHelper(const CFGDClassHelper& description, CMapNode&) {
    return std::make_unique<CBakeResourceHelper>(description);
}

CBakeResourceHelper::CBakeResourceHelper(const CFGDClassHelper& description) {
    // Parameters count by position. Those the description leaves out keep their defaults, and
    // further ones are ignored.
    CUtlString* const parameters[] = {&m_Key, &m_Extension, &m_Prefix, &m_Factory};
    for (size_t i = 0; i < std::min(std::size(parameters), description.parameters.size()); ++i)
        *parameters[i] = description.parameters[i];
}

CUtlString GetBakedResourceFolder(TextView mapFile) {
    constexpr const char* kCache = "_bakeresourcecache/";
    CBufferString roots;
    if (g_pFullFileSystem) g_pFullFileSystem->GetSearchPath("CONTENTROOT", false, &roots);
    std::string folder = kCache + std::string(mapFile);
    // The first content root that the map lies under decides. With root R, mod M and the rest
    // maps/a.vmap the folder becomes R/M/_bakeresourcecache/maps/a_baked; if no root fits, the
    // cache folder simply goes before the map's name.
    for (const CUtlString& root : K_SplitString(roots.Get(), ";"))
        if (const auto parts = root.IsEmpty() ? std::nullopt : SplitModPath(mapFile, root)) {
            folder = std::string(root) + (root.Get()[root.Length() - 1] == '/' ? "" : "/") + parts->mod + "/" + kCache +
                     parts->rest;
            break;
        }
    folder = StripExtension(folder) + "_baked";
    std::ranges::replace(folder, '\\', '/');
    return folder;
}

CUtlString GetBakedResourcePath(TextView prefix, TextView mapFile, const CMapInstancePath& path, const CMapNode& node,
                                TextView extension) {
    std::string ids = FormatNodeIDPath(path, node);
    // Dots would look like the start of an extension: ids 3.7 with prefix p and extension x give
    // p_3_7.x.
    std::ranges::replace(ids, '.', '_');
    return GetBakedResourceFolder(mapFile) + "/" + std::string(prefix) + "_" + ids + "." + std::string(extension);
}

KeyValues3 CBakeResourceHelper::GetPreviewParameters(const CMapInstancePath& path) const {
    const auto* entity = ElementCast<CMapGameDataNode>(GetOwnerNode());
    if (!entity) return KeyValues3(KV3BasicType::Table);
    EntityKeyValueStore keys;
    entity->WriteEntityKeyValues(keys);
    KeyValues3 parameters = keys.GetKeys();
    const auto set = [&](const char* name) -> KeyValues3& { return *parameters.FindOrCreateMember(name); };
    set("is_selected_in_tolmer").SetBool(entity->IsSelected());
    set("show_lpv_sample_grid").SetBool(GetEditorOptions().m_General.m_bShowLPVSampleGrid);
    // A resource that the entity names itself goes before the baked one, and then the lighting
    // settings below are left out as well.
    if (const char* resource = entity->GetKeyValue(m_Key.Get()); resource && *resource) return parameters;

    const CMapDoc* document = entity->GetMapDoc();
    set(m_Key.Get())
        .SetString(
            GetBakedResourcePath(m_Prefix, document ? document->GetFileName() : "", path, *entity, m_Extension).Get());
    set("tolmer_preview_lighting").SetBool(true);
    set("force_cubemap_array").SetBool(GetEditorGameConfig().m_bEnvironmentMapUseCubeArray);
    return parameters;
}

// --- Drawing --------------------------------------------------------------------------------------------

void CBakeResourceHelper::PreRender(CToolRenderContext&) {
    for (auto& [place, preview] : m_Previews) preview.isDrawn = false;
}

void CBakeResourceHelper::Render(CToolRenderContext& context) {
    const auto* entity = ElementCast<CMapGameDataNode>(GetOwnerNode());
    const auto factory = g_BakePreviewFactories.find(m_Factory.Get());
    if (!entity || factory == g_BakePreviewFactories.end()) return;
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    const CMapInstancePath path = instance ? instance->path : CMapInstancePath();
    // A new entry starts without an object. When the factory gives none, the entry stays unmarked
    // and PostRender removes it, so the next draw tries again.
    auto& [object, isDrawn] = m_Previews[FormatNodeIDPath(path, *entity)];
    if (!object) object = factory->second->CreatePreviewObject();
    if (!object) return;
    isDrawn = true;
    object->ApplyParameters(GetPreviewParameters(path));
    // The scene object is created with inWorld, which includes the instance's transform, while its
    // container gets place, which does not.
    matrix3x4_t place, inWorld;
    ConcatTransforms(context.GetTransform(), entity->GetTransformMatrix(), place);
    ConcatTransforms(instance ? instance->transform : g_MatrixIdentity, place, inWorld);
    if (CSceneObject* shown = object->CreateSceneObject(inWorld, context.GetSceneWorld()))
        context.AddContainer(std::make_unique<CSimpleSceneObjectContainer>(shown, place, object->FollowsTransform()));
}

void CBakeResourceHelper::PostRender() {
    std::erase_if(m_Previews, [](const auto& preview) { return !preview.second.isDrawn; });
}
