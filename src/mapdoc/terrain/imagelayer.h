/*
 * Declares a layer that remembers which name and mode its samples came from, so that Update can
 * tell whether they are still current. It listens for asset changes from when it is added to a
 * document until it is removed.
 */
#pragma once
// The pixels of an image file, stretched over the terrain. They follow the file.

#include "iface/assetsystem.h"
#include "mapdoc/terrain/layer.h"

// The numbers pick rows of kOrders in LoadImage, so a new mode needs a row there and a wider
// clamp. The order of the entries here doesn't matter to it.
#define TERRAIN_IMAGE_MODES(ROW)                                                                                       \
    ROW(Grayscale, 0)                                                                                                  \
    ROW(Color, 1)                                                                                                      \
    ROW(DisplacementZUp, 3, "Vector Displacement (Z Up)") ROW(DisplacementYUp, 2, "Vector Displacement (Y Up)")
ENUM(TerrainImageMode_t, int32_t, TERRAIN_IMAGE_MODES)

class CMapTerrainLayerImage : public CMapTerrainLayer, private IAssetFileListener {
public:
    FIELDS(CMapTerrainLayerImage)
    FIELD(CUtlString, m_ImageFilename, {}, .key = "imageFilename", .label = "Image Name", .editor = EDIT_RESOURCE,
          .editorArgument = "exr, png, tga, tif")
    FIELD(TerrainImageMode_t, m_nImageMode, TerrainImageMode_t::Grayscale, .key = "imageMode", .label = "ImageMode",
          .editor = EDIT_CHOICES)
    END_FIELDS

    void Update(TerrainUpdateRecord_t& record) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;

private:
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override;
    void LoadImage();
    // What LoadImage last ran for; Update sets it even when reading failed.
    CUtlString m_LoadedFilename;
    TerrainImageMode_t m_nLoadedMode = TerrainImageMode_t::Grayscale;
};
