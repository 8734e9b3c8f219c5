/*
 * Hands a stored block of data to the build as a file, with a second one that tells the node's
 * origin.
 */
#include "mapdoc/markers/datablob.h"

#include "mapdoc/buildrecords.h"
#include "morv0/text.h"

CLASS(CMapOpaqueDataBlob, CMapNode)

CUtlString CMapOpaqueDataBlob::GetDisplayName() const {
    return CUtlString::CreateFormatted("Opaque Data: %s %d\n", m_Path->String(), m_Data.Count());
}

void CMapOpaqueDataBlob::SerializeAuxiliaryDataFiles(std::vector<MapAuxiliaryFile_t>& files) const {
    // Without data, the file with the origin is left out, too.
    if (m_Data.Count() == 0) return;
    const auto add = [&files](const CUtlString& name, const void* data, int64_t size) {
        MapAuxiliaryFile_t& file = files.emplace_back();
        file.name = name;
        file.data.Put(data, size);
    };
    add(m_Path->String(), m_Data.Get().data(), m_Data.Count());
    const Vector& origin = GetOrigin();
    const CUtlString place = CUtlString::CreateFormatted(
        "origin  {   \"x\" \"%f\"  \"y\" \"%f\"  \"z\" \"%f\" }", origin.x, origin.y, origin.z);
    // For "a/b.bin" this is "a/b.kv3". The length leaves out the terminating zero.
    add(StripExtension(m_Path->String()) + ".kv3", place.Get(), place.Length());
}
