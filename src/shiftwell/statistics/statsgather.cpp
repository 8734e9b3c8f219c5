/*
 * Fills a node of the statistics tree from its asset: the nodes that it uses, the shader of a
 * material, and the size, format and memory of a texture. Each function works on one node, which
 * must have an asset, and adds its references through the tree's AddUse. Failure isn't returned to
 * the caller; it shows as a note or as placeholder text in the node.
 */
#include "shiftwell/statistics/statsgather.h"

#include "bitmap/imageformat.h"
#include "common/resourceblocks.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/keyvalues.h"
#include "morv0/logging.h"

#include <algorithm>

static constexpr const char* kNotLoaded = "<Not Loaded>";

static void AddReferences(CStatsTree& tree, CStats_Base& stats,
                          void (IAsset::*query)(CUtlVector<IAsset*>* out, bool recursive) const) {
    // Asks for direct references only. The node's own hidden state is handed on with each of them.
    CUtlVector<IAsset*> references;
    (stats.asset->*query)(&references, false);
    for (IAsset* asset : references) tree.AddUse(stats, asset, stats.isHidden);
}

void GatherReferences(CStatsTree& tree, CStats_Base& stats) { AddReferences(tree, stats, &IAsset::GetReferences); }

// --- Materials ------------------------------------------------------------------------------------------

static const char* FindShader(const KeyValues& block) {
    // The block's own key comes before those inside it, and the search goes depth first. The
    // result is "" and not null when there is none, so the first character can be tested right
    // away.
    if (const char* shader = block.GetString("shader"); *shader) return shader;
    for (const KeyValues& key : block.SubKeys())
        if (const char* shader = FindShader(key); *shader) return shader;
    return "";
}

void GatherMaterial(CStatsTree& tree, CStats_Base& stats) {
    GatherReferences(tree, stats);
    AddReferences(tree, stats, &IAsset::GetExtraReferences);
    // Textures are made when their material is compiled.
    const bool hasTextures =
        std::ranges::find(stats.children, StatsKind::Texture, &CStats_Base::kind) != stats.children.end();
    // Looks at the children, so the references must have been added before. A material without
    // textures gets no note if it has a compiled file.
    if (!hasTextures && !*stats.asset->GetFilePath(false)) stats.note = "Not Compiled";

    CUtlBuffer text;
    KeyValues material{""};
    CUtlString error;
    const char* path = stats.asset->GetFilePath(true);
    // Each step depends on the one before: no path, no read; no text, no parsing. A file that
    // parses but names no shader ends with the same placeholder as one that fails.
    const bool isRead =
        *path && g_pFullFileSystem->ReadFile(path, nullptr, text) && material.LoadFromBuffer(path, text.View(), &error);
    stats.shader = isRead ? FindShader(material) : "";
    if (stats.shader.empty()) stats.shader = kNotLoaded;
}

// --- Textures -------------------------------------------------------------------------------------------

void GatherTexture(CStatsTree&, CStats_Base& stats) {
    static constexpr int kHeaderSize = 2048; // the pixels aren't needed
    CUtlBuffer file;
    const char* path = stats.asset->GetFilePath(false);
    const bool isCompiled = *path && g_pFullFileSystem->ReadFile(path, nullptr, file, kHeaderSize);
    const std::optional<TextureHeader_t> header = isCompiled ? GetTextureHeader(file.View()) : std::nullopt;
    // The header is tested before its version is read. Another version is treated like no header
    // at all.
    if (!header || header->version != 1) {
        // Only a file that was read but not understood is worth a warning; a missing one just gets
        // the placeholder.
        if (isCompiled) Warning("%s: this is no compiled texture\n", path);
        stats.dimensions = kNotLoaded;
        stats.texels = 1;
        return;
    }
    // A count of 0 is taken as 1, as it would otherwise make the number of texels zero.
    const int depth = std::max<int>(header->count, 1);
    const ImageFormat format = GetTextureImageFormat(*header);
    stats.memory =
        ImageLoader::GetMemRequired(header->width, header->height, GetTextureDepth(*header), header->mipCount, format) *
        GetTextureFaceCount(*header);
    // The cast comes first so that the product is made in 64 bits: 16384 x 16384 x 16 is
    // 4294967296, too much for 32.
    stats.texels = int64_t(header->width) * header->height * depth;
    // 1024 by 512 with 11 mips reads "1024x512m11", and with a count of 6 "1024x512x6m11". Parts
    // that would say 1 are left out.
    stats.dimensions = CUtlString::CreateFormatted("%dx%d", header->width, header->height);
    if (depth > 1) stats.dimensions += CUtlString::CreateFormatted("x%d", depth);
    if (header->mipCount > 1) stats.dimensions += CUtlString::CreateFormatted("m%d", header->mipCount);
    stats.format = ImageLoader::GetImageFormatInfo(format).name;
    if (header->mipCount < 2) stats.note = "No Mips";
}
