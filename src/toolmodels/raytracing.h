#pragma once
// Rays against the meshes of a model in its bind pose. Any thread may ask.

#include "iface/meshsystem.h"
#include "modeldata/model.h"
#include "raytrace/raytrace.h"
#include "toolrender/hittest.h"

#include <functional>
#include <map>
#include <mutex>

class CModelRayTracing {
public:
    // The triangles are fetched when somebody asks for them, since that takes a while for new models.
    void SetMeshes(const CStrongHandle<InfoForResourceTypeCModel>& model, uint64_t groups);

    // For rays through a larger scene; null without triangles. Hits report the address of the material's resource that
    // `getSeen` returns for that of the model, and their instance has the owner's address. Views that show other
    // materials than the rest have names.
    RayTracingEnvironment*
    GetEnvironment(const void* owner, const std::function<CResourceHandle(const CResourceHandle& material)>& getSeen,
                   const std::string& view = "");
    void ForgetEnvironments(); // those that have one ask again
    // Adds the nearest hit in the model's space, if there is one. Its part is the address of the material's resource.
    void HitTest(CHitTestQuery& query, void* owner);

private:
    void Fetch();

    std::mutex m_Mutex;
    CStrongHandle<InfoForResourceTypeCModel> m_hModel;
    uint64_t m_nGroups = 0;
    bool m_bFetched = true;
    std::vector<std::pair<int, std::shared_ptr<IMeshRayTracing>>> m_Meshes; // by their numbers
    std::map<std::string, std::unique_ptr<RayTracingEnvironment>> m_Views;  // all of them, as each view shows them
};

// The same for a model whose bones are elsewhere.
void HitTestPosedModel(const CStrongHandle<InfoForResourceTypeCModel>& model, uint64_t groups, int lod,
                       std::span<const CTransform> pose, CHitTestQuery& query, void* owner);
