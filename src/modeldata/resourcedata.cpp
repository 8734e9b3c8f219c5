/*
 * Turns resource handles into typed data through one template, GetData, which the overloads call
 * with the type that belongs to their handle.
 */
#include "modeldata/resourcedata.h"

#include "iface/globals.h"

template <class Data, class ResourceInfo> static const Data* GetData(const CStrongHandle<ResourceInfo>& handle) {
    const ResourceBinding_t* resource = handle.Get();
    if (!resource || !resource->data) return nullptr;
    constexpr uint64_t type = ResourceTypeCode(ResourceInfo::extension);
    // The cast below checks nothing, so the type has to be compared first. Without
    // g_pResourceHandleUtils it can't be, and the data is taken to be of the expected type.
    const bool isOther = g_pResourceHandleUtils && g_pResourceHandleUtils->GetResourceType(resource) != type;
    return isOther ? nullptr : static_cast<const Data*>(resource->data);
}

const CModel* GetResourceData(const CStrongHandle<InfoForResourceTypeCModel>& model) { return GetData<CModel>(model); }
const CMorphSetData* GetResourceData(const CStrongHandle<InfoForResourceTypeCMorphSetData>& morphs) {
    return GetData<CMorphSetData>(morphs);
}
const KPhysXAggregateData_t* GetResourceData(const CStrongHandle<InfoForResourceTypeCPhysAggregateData>& physics) {
    return GetData<KPhysXAggregateData_t>(physics);
}
