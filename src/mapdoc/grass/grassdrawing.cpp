/*
 * Turns stored grass tiles into scene objects for one pass of drawing. Each tile is unpacked from
 * its byte arrays, placed by the transform of the context and handed to the world renderer. The
 * object that comes back gets the owner's state flags, and in the selection pass a layer of its
 * own, before the context receives it.
 */
#include "mapdoc/grass/grassdrawing.h"

#include "iface/globals.h"
#include "iface/worldrenderer.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/nodedrawing.h"
#include "mathlib/float16.h"

static GrassTile_t MakeTile(const TerrainGrassTileData_t& data, const CMapNode& owner) {
    GrassTile_t tile;
    tile.transform = data.transform;
    for (size_t i = 0; i < tile.materials.size(); ++i)
        if (!data.materials[i].IsEmpty()) tile.materials[i] = LoadDrawnMaterial(data.materials[i], owner);
    for (size_t i = 0; i < GrassTile_t::SAMPLE_COUNT; ++i) {
        // Densities have four bytes for each sample and colors three: sample 2 reads bytes 8 to 11
        // here, and bytes 6 to 8 below.
        const uint8_t* density = &data.densities[i * 4];
        tile.densities[i] = {density[0], density[1], density[2], density[3]};
        tile.heights[i] = float16::ConvertToFloat(data.heights[i]);
        const auto getColor = [i](const auto& bytes) {
            return Color{bytes[i * 3], bytes[i * 3 + 1], bytes[i * 3 + 2], 255};
        };
        tile.skewBrightness[i] = getColor(data.skewBrightness);
        tile.tints[i] = getColor(data.tints);
    }
    return tile;
}

void DrawGrass(CToolRenderContext& context, const CMapNode& owner, std::span<const TerrainGrassTileData_t> tiles) {
    if (!g_pWorldRendererMgr || context.Is2DView() || !GetEditorOptions().m_General.m_bShowGrass) return;
    for (const TerrainGrassTileData_t& data : tiles) {
        GrassTile_t tile = MakeTile(data, owner);
        // Replaces the transform that MakeTile copied, which doesn't include that of the context.
        ConcatTransforms(context.GetTransform(), data.transform, tile.transform);
        CSceneObject* object = g_pWorldRendererMgr->CreateGrassTile(tile, context.GetSceneWorld());
        if (!object) continue;
        object->flags |= GetStateFlags(owner, context);
        // The flags were set on an object that exists already, so the scene system has to be told.
        g_pSceneSystem->ObjectChanged(*object, SceneObjectChange::Flags);
        if (context.IsSelectionPass()) {
            object->layer = GetToolLayerToken(TOOLLAYER_SELECTION_PASS);
            g_pSceneSystem->ObjectChanged(*object, SceneObjectChange::Layer);
        }
        context.AddContainer(std::make_unique<CSimpleSceneObjectContainer>(object, tile.transform));
    }
}
