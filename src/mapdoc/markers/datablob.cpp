#include "mapdoc/markers/datablob.h"

#include "morv0/buffer.h"
#include "morv0/text.h"

CLASS(CMapOpaqueDataBlob, CMapNode)

CUtlString CMapOpaqueDataBlob::GetDisplayName() const {
    return CUtlString::CreateFormatted("Opaque Data: %s %d\n", m_Path->String(), m_Data.Count());
}

void CMapOpaqueDataBlob::SerializeAuxiliaryDataFiles(CUtlVector<CUtlString>& names,
                                                     CUtlVector<CUtlBuffer>& data) const {
    if (m_Data.Count() == 0) return;
    names.push_back(m_Path->String());
    data.emplace_back().Put(m_Data.Get().data(), m_Data.Count());

    const Vector& origin = GetOrigin();
    const CUtlString place = CUtlString::CreateFormatted(
        "origin  {   \"x\" \"%f\"  \"y\" \"%f\"  \"z\" \"%f\" }", origin.x, origin.y, origin.z);
    names.push_back(StripExtension(m_Path->String()) + ".kv3");
    data.emplace_back().Put(place.Get(), place.Length());
}
