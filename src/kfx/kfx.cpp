/*
 * Finds a shader's compiled files and loads them, one file per program. CreateFromKcs splits the
 * requested name into m_Name and m_Location, settles the target, then calls LoadProgram for the
 * features first, because they say which other programs exist. GetFileName and GetPath build each
 * path from m_Name, m_Location and m_bInPackage, so these must be set before a program is opened.
 * At the end the digests in the features file are compared with those of the other programs, or,
 * with CHECK_SOURCE, programs that differ from the source are dropped one by one as they load.
 */
#include "kfx/kfx.h"

#include "common/streambuffer.h"
#include "iface/application.h"
#include "iface/globals.h"
#include "kfx/logchannel.h"
#include "kfx/shadersource.h"

#include <algorithm>

LoggingChannelID_t GetKfxLogChannel() {
    static const LoggingChannelID_t channel = LoggingSystem_RegisterLoggingChannel("Kfx");
    return channel;
}

// --- Names of files ---

namespace {

// A bit for each program that a target can have, features lowest.
constexpr struct {
    // Rows are indexed by KfxCompileTarget and must keep its order, with the shader models of a
    // platform side by side and ascending for GetFallback. Bit i belongs to kPrograms[i]:
    // 0b0101111 has all but "cs" and "rtx".
    std::string_view platform, shaderModel;
    uint8_t programs;
} kTargets[] = {
    {"PC", "40", 0b0101111},
    {"PC", "41", 0b0101111},
    {"PC", "50", 0b0111111},
    {"VULKAN", "40", 0b0101111},
    {"VULKAN", "41", 0b0101111},
    {"VULKAN", "50", 0b0111111},
    {"VULKAN", "60", 0b1111111},
    {"IOS_VULKAN", "40", 0b0100111},
    {"IOS_VULKAN", "41", 0b0100111},
    {"IOS_VULKAN", "50", 0b0110111},
    {"ANDROID_VULKAN", "40", 0b0100111},
    {"ANDROID_VULKAN", "41", 0b0100111},
    {"ANDROID_VULKAN", "50", 0b0110111},
};
constexpr std::string_view kPrograms[] = {"features", "vs", "ps", "gs", "cs", "psrs", "rtx"};

KfxCompileTarget GetFallback(KfxCompileTarget target) {
    const int index = int(target);
    // A change of platform ends the search: VULKAN 40 follows PC 50 in the table and so has no
    // fallback.
    return index > 0 && kTargets[index].platform == kTargets[index - 1].platform ? KfxCompileTarget(index - 1)
                                                                                 : KfxCompileTarget::None;
}

std::string GetShaderFile(std::string_view name, std::string_view ending) {
    std::string file = "shaders\\kfx\\" + StripExtension(name);
    FixSlashes(file, '\\');
    return LowerText(file.append(ending));
}

bool StaysInGameFolders(std::string_view name) {
    const std::vector<CUtlString> parts = K_SplitString(name, "/\\");
    // Whole parts are compared, so "a..b" passes while "a/../b" doesn't. A colon would name a
    // drive or a package.
    return !parts.empty() && !IsPathSeparator(name.front()) && name.find(':') == std::string_view::npos &&
           std::ranges::find(parts, "..") == parts.end();
}

} // namespace

std::string CKfx::GetFileName(KfxCompileTarget target, int program) const {
    // "plaster.kfx" for PC 50 and program 2 gives "shaders\kfx\plaster_pc_50_ps.kcs".
    const auto& row = kTargets[int(target)];
    std::string ending;
    for (const std::string_view part : {row.platform, row.shaderModel, kPrograms[program]})
        ending.append("_").append(part);
    return GetShaderFile(m_Name, ending + ".kcs");
}

std::pair<std::string, const char*> CKfx::GetPath(const std::string& fileName) const {
    if (m_Location.empty()) return {fileName, "GAME"};
    if (m_bInPackage) return {m_Location + ':' + fileName, "GAME"};
    return {m_Location + '\\' + fileName, "GAMEROOT"};
}

// Where the shader's settings lie, its compiled files lie too.
bool CKfx::FindLocation() {
    const std::string settings = GetShaderFile(m_Name, ".ini");
    CBufferString path, relative;
    // Settings that aren't found are no failure: m_Location stays empty, and GetPath then looks
    // through the whole GAME search path.
    if (!g_pFullFileSystem->RelativePathToFullPath(settings.c_str(), "GAME", &path, true, &m_bInPackage)) return true;
    if (m_bInPackage) {
        constexpr std::string_view kPackage = ".kpk:";
        const size_t end = K_stristr_fast(path, kPackage);
        if (end == std::string::npos) return false;
        // Keeps ".kpk" but not the colon, which GetPath adds again.
        m_Location = path.substr(0, end + kPackage.size() - 1);
        return true;
    }
    if (!g_pFullFileSystem->FullPathToRelativePath(path.c_str(), "GAMEROOT", &relative)) {
        LoggingSystem_Log(GetKfxLogChannel(),
                          LogSeverity::Warning,
                          "Error! Cannot find GAME\\%s file in current search paths! If this is a new shader, you must "
                          "run kfxcompile.exe at least once, and then reload shaders.\n",
                          settings.c_str());
        return false;
    }
    // Only the first folder counts: "village\shaders\kfx\plaster.ini" gives "village".
    m_Location = relative.substr(0, relative.find_first_of("/\\"));
    return true;
}

// --- Loading ---

bool CKfx::CreateFromKcs(TextView requestedName, KfxCompileTarget target, uint32_t flags, bool quiet) {
    Clear();
    std::string_view name = requestedName;
    const bool isInPackage = StartsWithNoCase(name, "kpk:"); // whose folders are no game folders
    if (isInPackage) {
        const size_t end = K_stristr_fast(name, ".kpk");
        // Just behind ".kpk"; a name without it, or with nothing after it, is refused.
        const size_t delimiter = end == std::string::npos ? name.size() : end + 4;
        if (delimiter >= name.size() || !(name[delimiter] == ':' || IsPathSeparator(name[delimiter]))) {
            LogKfxError("Unable to parse kpk paths from shader %s\n", std::string(requestedName).c_str());
            return false;
        }
        if (name[delimiter] != ':')
            LoggingSystem_Log(GetKfxLogChannel(),
                              LogSeverity::Detail,
                              "Incorrect kpk path delimiter for shader %s\n",
                              std::string(requestedName).c_str());
        name.remove_prefix(delimiter + 1);
    }
    if (!StaysInGameFolders(name)) {
        LogKfxError("%s can't be the name of a shader\n", std::string(requestedName).c_str());
        return false;
    }
    // "village/plaster.kfx" needs no search: the text before the first slash is the location, and
    // that after the last is the name. Folders between them are dropped. For a package only the
    // name remains by now, and FindLocation has to find its place.
    if (const size_t slash = name.rfind('/'); slash != std::string_view::npos && !isInPackage) {
        m_Name = name.substr(slash + 1);
        m_Location = name.substr(0, name.find('/'));
    } else {
        m_Name = name;
        if (!FindLocation()) return Clear(), false;
    }

    // Without WITH_FALLBACK the target is taken as it is, so it must not be None, which has no row
    // in kTargets.
    m_Target = target;
    if (flags & WITH_FALLBACK) {
        // The features file stands for the whole target. PC 50 falls back to 41, then 40, then
        // None.
        const auto exists = [&](KfxCompileTarget candidate) {
            const auto [path, pathID] = GetPath(GetFileName(candidate, KFX_PROGRAM_FEATURES));
            return g_pFullFileSystem->FileExists(path.c_str(), pathID);
        };
        while (m_Target != KfxCompileTarget::None && !exists(m_Target)) m_Target = GetFallback(m_Target);
        if (m_Target == KfxCompileTarget::None) {
            if (!quiet) LogKfxError("No valid kcs file found for shader %s\n", m_Name.c_str());
            return false;
        }
    }

    for (int i = 0; i < (flags & FEATURES_ONLY ? 1 : KFX_PROGRAM_MAX); ++i) {
        // m_IsPresent is still unset when i is 0, so features are loaded without asking it.
        const bool isWanted = kTargets[int(m_Target)].programs >> i & 1 && (i == 0 || m_Features.m_IsPresent[i]);
        if (!isWanted) continue;
        if (!LoadProgram(KfxProgram(i), flags, quiet)) return Clear(), false;
        if (flags & CHECK_SOURCE) CompareWithSource(KfxProgram(i));
    }
    // Outdated programs are gone already, perhaps with the features, whose digests the check below
    // relies on.
    if (flags & CHECK_SOURCE) return true;

    bool isUpToDate = true;
    for (int i = 0; i < KFX_PROGRAM_MAX; ++i) {
        // The features file lists a digest for each program, and a program's own file repeats its
        // own at the same index. A mismatch means that the two don't belong together; the shader
        // stays loaded all the same.
        if (!m_IsLoaded[i] || m_Programs[0].m_Digests[i] == m_Programs[i].m_Digests[i]) continue;
        LogKfxError("Program MD5 is out of date with features! %s\n", GetFileName(m_Target, i).c_str());
        isUpToDate = false;
    }
    return isUpToDate;
}

bool CKfx::LoadProgram(KfxProgram program, uint32_t flags, bool quiet) {
    const std::string fileName = GetFileName(m_Target, program);
    const auto [path, pathID] = GetPath(fileName);
    const auto notify = [&path = path](bool isMissing) {
        // This is told to the file system even when `quiet` keeps errors out of the log.
        if (g_pApplication && g_pApplication->WantsLoadFailures())
            g_pFullFileSystem->NotifyLoadFailed(isMissing, path.c_str());
    };
    const auto fail = [&](bool isMissing, const char* format, auto... arguments) {
        if (!quiet) LogKfxError(format, arguments...);
        notify(isMissing);
        return false;
    };
    CUtlStreamBuffer file(path, pathID, CUtlBuffer::READ_ONLY);
    if (!file.IsOpen()) return fail(true, "Error opening file %s\n", fileName.c_str());

    constexpr char kMagic[4] = {'k', 'c', 's', '2'};
    constexpr int kVersion = 68;
    char magic[4] = {};
    file.Get(magic, sizeof magic);
    if (!std::ranges::equal(magic, kMagic))
        return fail(false,
                    "\nKCS file format is \"%c%c%c%c\" instead of \"%c%c%c%c\" for %s\n",
                    magic[0],
                    magic[1],
                    magic[2],
                    magic[3],
                    kMagic[0],
                    kMagic[1],
                    kMagic[2],
                    kMagic[3],
                    fileName.c_str());
    if (const int version = file.GetInt(); version != kVersion)
        return fail(false, "\nKCS file version is %d instead of %d for %s\n", version, kVersion, fileName.c_str());

    const uint32_t programFlags = file.GetUnsignedInt();
    // The flags say how many programs the features file lists: 7 with bit 1, 6 with bit 0 alone,
    // otherwise 5.
    const int programCount = programFlags & 2 ? 7 : programFlags & 1 ? 6 : 5;
    // These fields lie before the part that all programs share, so they must be read first.
    if (program == KFX_PROGRAM_FEATURES) ReadKfxFeatures(file, programCount, &m_Features);
    const bool isRead = ReadKfxProgram(file, program, programCount, &m_Programs[program]);
    // Needs the offsets that ReadKfxProgram has just kept; for features there are none.
    if (isRead && flags & WITH_STATIC_COMBOS)
        m_StaticCombos[program] = ReadKfxStaticCombos(file, program, m_Programs[program].m_StaticComboOffsets);
    // Reads aren't checked one by one. This comes before isRead so that a file cut short is
    // reported as such.
    if (!file.IsValid()) return fail(false, "KCS file %s ends too early\n", fileName.c_str());
    if (!isRead) return fail(false, "KCS file %s can't be read\n", fileName.c_str());
    if (!std::ranges::all_of(m_StaticCombos[program], &KfxStaticComboEntry_t::m_bIsRead)) notify(false);
    return m_IsLoaded[program] = true;
}

void CKfx::CompareWithSource(KfxProgram program) {
    const KfxProgramData_t& data = m_Programs[program];
    const std::string fileName = GetFileName(m_Target, program);
    if (data.m_VariableSourceDigest == GetKfxVariableSourceDigest(data.m_nVariableSourceMax) &&
        data.m_Digests[program] == GetKfxSourceDigest(m_Name, K_UnqualifiedFileName(m_Location), program)) {
        LoggingSystem_Log(
            GetKfxLogChannel(), LogSeverity::Message, "MD5 match on %s, loading from kcs\n", fileName.c_str());
        return;
    }
    LoggingSystem_Log(GetKfxLogChannel(),
                      LogSeverity::Warning,
                      "MD5 mismatch on %s, will load from kfx instead.\n",
                      fileName.c_str());
    // Nothing is loaded from source here; the program is emptied, and HasProgram gives false for
    // it.
    m_Programs[program] = {};
    m_StaticCombos[program].clear();
    m_IsLoaded[program] = false;
    // m_IsPresent stays, because the loop in CreateFromKcs still asks it about the programs after
    // this one.
    if (program == KFX_PROGRAM_FEATURES) m_Features.m_Entries.clear();
}

// --- Variables ---

std::vector<KfxVariableDescription_t> CKfx::GetArtistVariables(std::vector<int>* places) const {
    constexpr int kHidden = 8, kShown = 7, kUnique = 4; // usages
    const auto isListed = [](const KfxVariableDescription_t& variable) {
        if (variable.m_nSource != KfxVariableSourceType_t::SetByArtist &&
            variable.m_nSource != KfxVariableSourceType_t::SetByArtistAndExpression)
            return false;
        const int type = variable.m_nType;
        const bool isShownOnDemand = (type >= 13 && type <= 16) || type == 22 || type == 23;
        return variable.m_nUsage != kHidden && !(type >= 42 && type <= 47) &&
               (!isShownOnDemand || variable.m_nUsage == kShown);
    };
    std::vector<KfxVariableDescription_t> listed;
    if (places) places->clear();
    for (const KfxVariableDescription_t& variable : m_Programs[KFX_PROGRAM_FEATURES].m_variableDescriptionArray) {
        // The size before the push is the variable's place. Hidden, listed, listed gives -1, 0, 1.
        if (places) places->push_back(isListed(variable) ? int(listed.size()) : -1);
        if (!isListed(variable)) continue;
        const std::string name(variable.m_Name.Get());
        const bool isRepeated = std::ranges::any_of(
            listed, [&](const auto& other) { return K_stricmp_fast(other.m_Name.Get(), name) == 0; });
        // A repeated name, whatever its letter case, is listed all the same; only these two usages
        // log it.
        if (isRepeated && (variable.m_nUsage == kUnique || variable.m_nUsage == kShown))
            LogKfxError("\n*** Found variable \"%s\" multiple times in %s!\n\n", name.c_str(), m_Name.c_str());
        listed.push_back(variable);
    }
    return listed;
}
