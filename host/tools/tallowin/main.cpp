// tallowin: tells which resources the game's code refers to.
//
//     tallowin -game_res_kv3 GAME
//
// prints the resource manifests of all code modules as a KV3 document. Here that is the library beside the program.

#include "iface/resourcemanifest.h"
#include "morv0/files.h"
#include "morv0/kv3text.h"
#include "morv0/platform.h"
#include "morv0/text.h"

#include <cstdio>
#include <dlfcn.h>

// Asks the library twice: for the number of manifests, to make room for them, and then for the
// manifests themselves. The pointers come from the library, so it has to stay loaded for as long
// as they are used.
static std::vector<const ResourceManifest_t*> GetManifests(void* library) {
    const auto count = reinterpret_cast<int (*)()>(dlsym(library, "GetResourceManifestCount"));
    const auto get =
        reinterpret_cast<int (*)(int, const ResourceManifest_t**, uint64_t)>(dlsym(library, "GetResourceManifests"));
    if (!count || !get) return {}; // a module without manifests
    std::vector<const ResourceManifest_t*> manifests(count());
    // Cut to what was really filled in: if 5 were announced and 4 are returned, the last null
    // pointer goes away and main never meets it.
    manifests.resize(get(0, manifests.data(), manifests.size()));
    return manifests;
}

int main(int argc, char** argv) {
    if (argc != 3 || std::string_view(argv[1]) != "-game_res_kv3") {
        std::fputs("tallowin -game_res_kv3 GAME     print the resources that the game's code refers to\n", stderr);
        return 2;
    }
    const std::string path = ToNativePath(GetFileFolder(Plat_GetExecutablePathUTF8()) + "/libshiftwell.so");
    // With RTLD_NOW a symbol that can't be found makes dlopen fail here, where it is reported, and
    // not at some later call. The library is left open until the program ends, since the rows
    // below are read through pointers that came from it.
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        std::fprintf(stderr, "tallowin: %s\n", dlerror());
        return 1;
    }

    CKeyValues3Context document;
    KeyValues3* list = document.Root()->AddMember("m_Manifests");
    // Made an array before anything is added, so that a library without manifests gives an empty
    // list.
    list->SetToEmptyArray();
    for (const ResourceManifest_t* manifest : GetManifests(library)) {
        KeyValues3* row = list->ArrayAddToTail();
        row->SetMemberString("m_Name", manifest->name);
        row->SetMemberString("m_Group", manifest->group);
        row->SetMemberString("m_Mod", argv[2]);
        row->SetMemberString("m_SourceFile", manifest->sourceFile);
        row->SetMemberInt("m_nSourceLine", manifest->sourceLine);
        KeyValues3* resources = row->AddMember("m_Resources");
        resources->SetToEmptyArray();
        // The end is one past the last entry, so a manifest whose first and end are equal gets an
        // empty array.
        for (const ResourceManifestEntry_t* entry = manifest->list->first; entry != manifest->list->end; ++entry)
            resources->ArrayAddToTail()->SetString(entry->name);
    }
    std::string text;
    CUtlString error;
    // The text goes into a string first, so that nothing is printed when saving fails.
    if (!SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, *document.Root(), &error, &text)) {
        std::fprintf(stderr, "tallowin: %s\n", error.c_str());
        return 1;
    }
    std::fputs(text.c_str(), stdout);
}
