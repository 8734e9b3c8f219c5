/*
 * Turns material names into resource names and moves a remap to and from a KV3 table with the
 * members "from" and "to".
 */
#include "modeldoc/materialremap.h"

#include "common/meshmaterials.h"
#include "schemalib/transfer.h"

static constexpr uint64_t kMaterialType = ResourceType("kmat");

CResourceName ToMaterialResource(TextView name) {
    const std::vector<std::string> names = GetMeshMaterialNames(name);
    CResourceName resource;
    if (!names.empty()) resource.SetWithExtension(names.front(), kMaterialType);
    return resource;
}

void SaveValue(const MaterialRemap_t& remap, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetToEmptyTable();
    stored.SetMemberString("from", remap.m_From.GetName());
    stored.SetMemberString("to", remap.m_To.GetName());
}

void LoadValue(MaterialRemap_t& remap, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // Only this side goes through the name lookup, and it stays an empty resource when that finds
    // no name.
    remap.m_From = ToMaterialResource(stored.GetMemberString("from"));
    remap.m_To.SetForcingType(stored.GetMemberString("to"), kMaterialType);
}
