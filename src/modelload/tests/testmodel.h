#pragma once
// Scene files with two bones, and documents that become models.

#include "modeldoc/errorlist.h"
#include "modeldoc/tests/testdocument.h"
#include "modelimport/modelimport.h"
#include "modelload/loadedmodel.h"

inline const std::string kBones = R"(version 1
nodes
0 "hip" -1
1 "arm" 0
end
skeleton
time 0
0 1 0 0 0 0 0
1 0 0 5 0 0 0
)";
inline const std::string kTriangle = kBones + R"(end
triangles
materials/wood.kmat
1 0 0 0 0 0 1 0 0
1 10 0 0 0 0 1 1 0
1 10 20 0 0 0 1 1 1
end
)";
// The arm moves up by 4 within two frames.
inline const std::string kWave = kBones + R"(time 1
1 0 0 7 0 0 0
time 2
1 0 0 9 0 0 0
end
)";
// The bones of these files.
inline const std::string kSkeleton = R"({ _class = "Skeleton" children = [ {
    _class = "Bone" name = "hip" origin = [ 1.0, 0.0, 0.0 ] children = [
        { _class = "Bone" name = "arm" origin = [ 0.0, 0.0, 5.0 ] } ] } ] }, )";

// Few tests write these files.
inline void IgnoreMissingMaterials(CModelDocErrorList& errors) {
    std::erase_if(errors.m_Warnings, [](const ModelDocErrorEntry_t& entry) {
        return std::string_view(entry.m_Text).starts_with("There is no material");
    });
}

// Of a document with these nodes. Null, and a failure with the reason, when it can't be loaded.
inline std::shared_ptr<const LoadedModel_t> LoadTestModel(const std::string& nodes,
                                                          CUtlVector<ModelDocErrorEntry_t>* warnings = nullptr) {
    CModelDoc document;
    CUtlString error;
    EXPECT_TRUE(document.LoadFromText(ModelText(nodes), &error)) << error;
    CModelDocErrorList errors;
    auto loaded = LoadModel(document, "models/test.kmdl", GetMeshFileLoader(), errors);
    for (const ModelDocErrorEntry_t& entry : errors.m_Errors) ADD_FAILURE() << entry.m_Text;
    IgnoreMissingMaterials(errors);
    if (warnings)
        *warnings = errors.m_Warnings;
    else
        for (const ModelDocErrorEntry_t& entry : errors.m_Warnings) ADD_FAILURE() << entry.m_Text;
    return loaded;
}
