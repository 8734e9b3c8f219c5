/*
 * Fills a terrain layer's samples from an image. Update compares the wanted name and mode with
 * those last loaded and calls LoadImage only when they differ. A change to the file itself arrives
 * through the asset listener, which forgets the loaded name and queues an update, so the reading
 * stays in Update.
 */
#include "mapdoc/terrain/imagelayer.h"

#include "bitmap/floatbitmap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

ENUM_ROWS(TerrainImageMode_t, TERRAIN_IMAGE_MODES)
CLASS(CMapTerrainLayerImage, CMapTerrainLayer, .label = "Image Layer",
      .metadata = {{"terrain_elemment_graph_category", "Source Data Layers"}})

void CMapTerrainLayerImage::Update(TerrainUpdateRecord_t& record) {
    const bool isLoaded =
        m_Samples.Count() > 0 && m_nImageMode == m_nLoadedMode && !K_stricmp_fast(m_ImageFilename, m_LoadedFilename);
    if (isLoaded) return;
    LoadImage();
    m_LoadedFilename = m_ImageFilename;
    m_nLoadedMode = m_nImageMode;
    MarkChanged(record, {{GetWholeRegion()}});
}

void CMapTerrainLayerImage::LoadImage() {
    // Which colours of a pixel the values are: the first one is the height.
    static constexpr int kOrders[][3] = {{0, 0, 0}, {0, 1, 2}, {1, 2, 0}, {2, 1, 0}};
    // The mode is also the row of kOrders: 3 takes channel 2 as the height, 2 takes channel 1.
    // Mode 0 keeps channel 0 alone.
    const int mode = std::clamp(int(m_nImageMode), 0, 3), channels = mode == 0 ? 1 : 3;
    m_Samples.width = m_Samples.height = 0; // so that the values are made anew
    CBufferString path;
    FloatBitMap_t image;
    const bool isRead = !m_ImageFilename.IsEmpty() && g_pFullFileSystem &&
                        g_pFullFileSystem->RelativePathToFullPath(m_ImageFilename.Get(), "CONTENT", &path) &&
                        image.LoadFromFile(path.Get(), 0);
    // An image that can't be read leaves one sample of 0, which still counts as loaded: Update
    // tries again only after the name, the mode or the file changes.
    SetSampleForm(isRead ? image.GetColumns() : 1, isRead ? image.GetRows() : 1, channels);
    if (!isRead) return; // whoever read it has said why
    float* value = m_Samples.values.data();
    for (int y = 0; y < m_Samples.height; ++y)
        for (int x = 0; x < m_Samples.width; ++x)
            for (int k = 0; k < channels; ++k) *value++ = image.GetFloat(kOrders[mode][k], x, y);
}

void CMapTerrainLayerImage::OnAddedToMapDoc(CMapDoc* document) {
    CMapTerrainLayer::OnAddedToMapDoc(document);
    if (g_pAssetSystem) g_pAssetSystem->AddAssetFileListener(this);
}

void CMapTerrainLayerImage::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainLayer::OnRemovedFromMapDoc(document);
    // Pairs with the registration in OnAddedToMapDoc, so that no changes are reported to a layer
    // outside the document.
    if (g_pAssetSystem) g_pAssetSystem->RemoveAssetFileListener(this);
}

void CMapTerrainLayerImage::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) {
    for (const AssetFileChange_t& change : changes) {
        if (K_stricmp_fast(change.asset->GetName(), m_ImageFilename) != 0) continue;
        m_LoadedFilename = "";
        QueueUpdate();
    }
}
