#pragma once
// Materials as their files say them: what stands in the first block.
//
//     StandInMaterials materials; // is g_pMaterialSystem2 until it goes

#include "iface/materialsystem.h"

#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

class StandInMaterials final : private IMaterialSystem2 {
public:
    StandInMaterials();
    ~StandInMaterials();
    StandInMaterials(const StandInMaterials&) = delete;

private:
    // By their names, and for good: whoever has one may keep it.
    const IMaterial2* GetMaterial(const ResourceBinding_t* resource) override;

    std::mutex m_Mutex;
    std::unordered_map<std::string, std::shared_ptr<const IMaterial2>> m_Materials; // null: couldn't be read yet
};
