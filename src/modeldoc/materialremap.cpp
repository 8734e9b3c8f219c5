#include "modeldoc/materialremap.h"

#include "schemalib/transfer.h"

static constexpr uint64_t kMaterialType = ResourceType("kmat");

void SaveValue(const MaterialRemap_t& remap, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetToEmptyTable();
    stored.SetMemberString("from", remap.m_From.GetName());
    stored.SetMemberString("to", remap.m_To.GetName());
}

void LoadValue(MaterialRemap_t& remap, const KeyValues3& stored, CKV3TransferLoadContext&) {
    remap.m_From.SetForcingType(stored.GetMemberString("from"), kMaterialType);
    remap.m_To.SetForcingType(stored.GetMemberString("to"), kMaterialType);
}
