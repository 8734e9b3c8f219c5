#pragma once
// A shader, loaded from its compiled files.
//
//     CKfx shader;
//     if (shader.CreateFromKcs("plaster.kfx", KfxCompileTarget::PC_SM_5_0, CKfx::WITH_FALLBACK)) …

#include "kfx/staticcombo.h"
#include "morv0/stringtoken.h"
#include "morv0/text.h"

// What a shader is compiled for. One that is missing is replaced by the one before it of the same platform.
enum class KfxCompileTarget : int32_t {
    PC_SM_4_0,
    PC_SM_4_1,
    PC_SM_5_0,
    PC_SM_4_0_VULKAN,
    PC_SM_4_1_VULKAN,
    PC_SM_5_0_VULKAN,
    PC_SM_6_0_VULKAN,
    IOS_VULKAN_4_0,
    IOS_VULKAN_4_1,
    IOS_VULKAN_5_0,
    ANDROID_VULKAN_4_0,
    ANDROID_VULKAN_4_1,
    ANDROID_VULKAN_5_0,
    None
};

class CKfx {
public:
    enum Flags : uint32_t {
        CHECK_SOURCE = 1,       // leaves out programs, all if need be, that aren't made from the source as it is now
        WITH_STATIC_COMBOS = 2, // what each variant says about its variables
        FEATURES_ONLY = 4,      // of its programs
        WITH_FALLBACK = 8,      // other targets will do
    };
    // The name is that of the source, "plaster.kfx"; "village/plaster.kfx" looks only into that game folder, and
    // "kpk:…/shaders.kpk:plaster.kfx" says that it comes from a package. Names may come from any material: one that
    // leads out of the game's folders is refused. False also when the programs don't belong together; the shader is
    // there then. Other failures leave it empty. `quiet` keeps errors in the files out of the log.
    bool CreateFromKcs(TextView name, KfxCompileTarget target, uint32_t flags = 0, bool quiet = false);
    void Clear() { *this = {}; }

    // What an artist can set. `places` gets for each variable of the shader where it stands in the answer, or -1.
    std::vector<KfxVariableDescription_t> GetArtistVariables(std::vector<int>* places = nullptr) const;

    const CUtlString& GetName() const { return m_Name; }
    CUtlStringToken GetNameToken() const { return CUtlStringToken(m_Name); }
    // The game folder or package in which it was found; empty when it lies in no folder of its own.
    const CUtlString& GetLocation() const { return m_Location; }
    KfxCompileTarget GetCompileTarget() const { return m_Target; }
    bool HasProgram(KfxProgram program) const { return m_IsLoaded[program]; }
    const KfxProgramData_t& GetProgram(KfxProgram program) const { return m_Programs[program]; }
    // By the program's static combo ids.
    std::span<const KfxStaticComboEntry_t> GetStaticCombos(KfxProgram program) const { return m_StaticCombos[program]; }
    const KfxFeatures_t& GetFeatures() const { return m_Features; }

private:
    bool FindLocation();
    std::string GetFileName(KfxCompileTarget target, int program) const;
    std::pair<std::string, const char*> GetPath(const std::string& fileName) const; // and its search path
    bool LoadProgram(KfxProgram program, uint32_t flags, bool quiet);
    void CompareWithSource(KfxProgram program);

    CUtlString m_Name;
    CUtlString m_Location;
    bool m_bInPackage = false;
    KfxCompileTarget m_Target = KfxCompileTarget::None;

    KfxFeatures_t m_Features;
    bool m_IsLoaded[KFX_PROGRAM_MAX] = {};
    KfxProgramData_t m_Programs[KFX_PROGRAM_MAX];
    std::vector<KfxStaticComboEntry_t> m_StaticCombos[KFX_PROGRAM_MAX];
};
