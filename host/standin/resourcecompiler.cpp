/*
 * Checks a source file, gathers the assets it refers to and wraps its unchanged text, together
 * with their names, in a resource file below the game folder. CompileFile finds the mod and the
 * kind of the file, has CheckForm look at the text, resolves references through FindReference and
 * hands over to Write. A source that fails a check never reaches Write, so an earlier compiled
 * file stays as it was.
 */
#include "standin/resourcecompiler.h"

#include "iface/filesystem.h"
#include "iface/p4.h"
#include "morv0/buffer.h"
#include "morv0/byteordermark.h"
#include "morv0/keyvalues.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "standin/assetnames.h"
#include "standin/assettypes.h"
#include "standin/host.h"
#include "standin/resourcefile.h"

#include <algorithm>
#include <set>

namespace {

// How the source of a kind of asset has to look.
enum class Form { KV3, KeyValues, Elements, Any };
// The format matters for KV3 rows alone. An extension without a row passes CheckForm unchecked.
constexpr struct {
    std::string_view extension;
    Form form;
    KV3ID_t format = g_KV3Format_Generic;
} kForms[] = {
    {"kmdl", Form::KV3, g_KV3Format_ModelDoc},
    {"kanmgrph", Form::KV3, g_KV3Format_AnimGraph},
    {"kpcf", Form::KV3, g_KV3Format_ParticleSystem},
    {"ksmart", Form::KV3, g_KV3Format_SmartProp},
    {"kdata", Form::KV3},
    {"kpost", Form::KV3},
    {"kmat", Form::KeyValues},
    {"ktex", Form::Elements},
    {"kmap", Form::Elements},
};

// What is wrong with the source; "" when it can be read.
CUtlString CheckForm(std::string_view source, const std::string& path) {
    const std::string extension = LowerText(GetFileExtension(path));
    const auto* row = std::ranges::find(kForms, extension, &std::remove_cvref_t<decltype(kForms[0])>::extension);
    CUtlString error;
    if (row == std::end(kForms)) return error;
    if (row->form == Form::KV3) {
        // The parsed document is dropped at the end of this block; just the error text is of
        // interest.
        CKeyValues3Context context;
        LoadKV3(&context, &error, source, row->format, path);
    } else if (row->form == Form::KeyValues) {
        KeyValues material{""};
        material.LoadFromBuffer(path, source, &error);
    } else if (!WithoutByteOrderMark(source).starts_with("<!-- dmx")) {
        error = path + ": this is no element file";
    }
    return error;
}

class ResourceCompiler final : public IResourceCompilerSystem {
public:
    explicit ResourceCompiler(StandInHost& host) : m_Host(host) {}

    bool CompileFile(const char* path, const ResourceCompileOptions_t& options) override {
        auto* files = m_Host.Get<IFileSystem>();
        // Returns false whether or not problems are logged, so that its result can be returned or
        // assigned directly.
        auto fail = [&](const std::string& problem) {
            if (options.logProblems) Warning("%s\n", problem.c_str());
            return false;
        };

        CBufferString name;
        CUtlBuffer source;
        if (!files->FullPathToRelativePath(path, "CONTENT", &name)) {
            // Assets can be copied to a mod that the game doesn't know yet.
            const bool isContent = files->FullPathToRelativePath(path, "CONTENTROOT", &name);
            // A file that lies directly in the content root has no slash and belongs to no mod.
            const size_t slash = name.find('/');
            if (!isContent || slash == name.npos)
                return fail(std::string(path) + ": only files in the content of a mod can be compiled");
            // Takes off the mod's folder: village/a.kmat becomes a.kmat, a name relative to the
            // mod.
            name.erase(0, slash + 1);
        }
        // What stands before the name: c:/content/village/a.kmat has 25 characters and a.kmat has
        // 6, so the first 19 remain, c:/content/village/. The slash at the end is needed, since
        // FindReference puts names right behind it.
        const std::string modFolder = std::string(TextView(path)).substr(0, strlen(path) - name.size());
        const AssetKind* kind = FindAssetKind(GetFileExtension(name));
        if (!kind || kind->type->resourceType == 0) return fail(name + ": nothing is compiled from this kind of file");
        if (!files->ReadFile(path, nullptr, source)) return fail(name + ": can't read the file");
        if (const CUtlString error = CheckForm(source.View(), name); !error.empty()) return fail(error);

        // A set drops duplicates and sorts the names, so their order in the source doesn't affect
        // the block that Write makes.
        std::set<std::string> references;
        bool complete = true;
        const auto addReference = [&](std::string_view found, bool) {
            const std::string reference = FindReference(modFolder, name, found);
            if (!reference.empty()) references.insert(reference);
            return !reference.empty();
        };
        FindAssetNames(source.View(), addReference, [&](std::string_view found, bool onlyNamed) {
            // Nothing sets this back to true, so one missing asset is enough to stop before Write.
            // A missing name that is onlyNamed causes no warning and isn't added to the
            // references.
            if (!onlyNamed) complete = fail(name + ": refers to " + std::string(found) + ", which doesn't exist");
            return onlyNamed;
        });
        if (!complete) return false;
        return Write(path, source.View(), references, options) || fail(name + ": can't write the compiled file");
    }

private:
    // The full name of an existing asset that a file names, or "". Some files name their neighbours without a folder.
    std::string FindReference(const std::string& modFolder, const std::string& from, std::string_view found) {
        auto* files = m_Host.Get<IFileSystem>();
        // The name as written wins over a neighbour: for b.kmat in models/a.kmdl, b.kmat is tried
        // first, then models/b.kmat.
        for (std::string name : {std::string(found), ComposeFileName(GetFileFolder(from), found)}) {
            FixupPathName(name, '/');
            // Either the source or the compiled file is enough. The last test looks in the folder
            // of the mod being compiled, which also works when CONTENT doesn't cover that mod.
            if (files->FileExists(name.c_str(), "CONTENT") || files->FileExists((name + "_c").c_str(), "GAME") ||
                files->FileExists((modFolder + name).c_str()))
                return LowerText(name);
        }
        return {};
    }

    // c:/content/village/a.kmat becomes c:/game/village/a.kmat_c.
    bool Write(const char* path, std::string_view source, const std::set<std::string>& references,
               const ResourceCompileOptions_t& options) {
        auto* files = m_Host.Get<IFileSystem>();
        CBufferString belowContent, gameRoot;
        // Relative to the root of all mods, so that the mod's folder stays in the name and comes
        // back below the game root.
        if (!files->FullPathToRelativePath(path, "CONTENTROOT", &belowContent)) return false;
        files->GetSearchPath("GAMEROOT", false, &gameRoot, 1);
        const std::string compiled = ComposeFileName(gameRoot, belowContent) + "_c";

        std::string names;
        // One more than the size takes in the zero byte that ends c_str(): a.kmat adds 7 bytes.
        for (const std::string& reference : references) names.append(reference.c_str(), reference.size() + 1);
        const ResourceBlock blocks[] = {{RESOURCE_REFERENCES, names}, {RESOURCE_DATA, std::string(source)}};
        const std::string file = WriteResourceFile(blocks);

        auto* p4 = m_Host.Get<IP4>();
        // A file that version control knows but that isn't open must be opened before it is
        // written; if that fails, nothing is written. Other files skip this step.
        if (p4 && p4->IsAvailable() && p4->IsFileKnown(compiled.c_str())) {
            if (*options.changelistDescription) p4->SetChangelistDescription(options.changelistDescription);
            if (p4->GetFileStatus(compiled.c_str()) == P4_STATUS_CLOSED && !p4->Edit(compiled.c_str())) return false;
        }
        files->CreateDirHierarchy(GetFileFolder(compiled).c_str());
        return files->WriteFile(compiled.c_str(), nullptr, CUtlBuffer::Reading(file));
    }

    StandInHost& m_Host;
};

} // namespace

std::shared_ptr<IResourceCompilerSystem> MakeResourceCompiler(StandInHost& host) {
    return std::make_shared<ResourceCompiler>(host);
}
