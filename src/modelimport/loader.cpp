// Reads scene files of all formats as model documents, and keeps those that somebody still uses.

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/compile.h"
#include "modelimport/formats.h"
#include "modelimport/modelimport.h"
#include "morv0/logging.h"
#include "morv0/text.h"

#include <mutex>
#include <unordered_map>

namespace {

// Read picks the row by the extension, in any letter case. A further format needs a row here and a
// reader with the same signature.
constexpr struct {
    const char* extension;
    std::string (*read)(const std::string& path, Scene& scene);
} kFormats[] = {
    {"dmx", ReadDmxScene},
    {"fbx", ReadFbxScene},
    {"smd", ReadSmdScene},
    {"abc", ReadAlembicScene},
};

// Load answers a handle, and the document behind it lives until Release gets that handle. The
// mutex guards the map and the counter.
class SceneFileLoader final : public IModelDocMeshFileLoader {
public:
    int Load(const char* path, uint32_t flags, IModelDocErrorHandler* errors, int) override {
        Scene scene;
        const std::string problem = Read(path, scene);
        if (!problem.empty()) {
            if (errors) errors->AddError(nullptr, (std::string(path) + " can't be imported: " + problem).c_str());
            return -1;
        }
        for (const std::string& text : scene.warnings) {
            const std::string warning = std::string(path) + ": " + text;
            if (errors)
                errors->AddWarning(nullptr, warning.c_str());
            else
                Warning("%s\n", warning.c_str());
        }
        // The document is filled before the lock is taken, so a long import doesn't hold up other
        // threads. A failed import has returned by now and uses up no handle.
        auto document = std::make_unique<CModelDoc>(MODELDOC_NO_UNDO);
        FillDocument(std::move(scene), flags, *document);
        const std::scoped_lock lock(m_Mutex);
        m_Documents.emplace(m_nNext, std::move(document));
        return m_nNext++;
    }
    // Null for a handle that isn't known, such as the -1 of a failed Load. The pointer is good
    // until Release of the same handle.
    const CModelDoc* GetDocument(int handle) override {
        const std::scoped_lock lock(m_Mutex);
        const auto found = m_Documents.find(handle);
        return found == m_Documents.end() ? nullptr : found->second.get();
    }
    void Release(int handle) override {
        // Declared before the lock and so destroyed after it: the mutex is free again while a
        // large document is torn down.
        std::unique_ptr<CModelDoc> document;
        const std::scoped_lock lock(m_Mutex);
        if (const auto found = m_Documents.find(handle); found != m_Documents.end()) {
            document = std::move(found->second);
            m_Documents.erase(found);
        }
    }

private:
    static std::string Read(const char* path, Scene& scene) {
        CBufferString fullPath;
        if (!*path || !g_pFullFileSystem->RelativePathToFullPath(path, "CONTENT", &fullPath))
            return "there is no such file";
        const std::string extension = GetFileExtension(path);
        for (const auto& format : kFormats)
            if (K_stricmp_fast(extension, format.extension) == 0) {
                const std::string problem = format.read(fullPath.c_str(), scene);
                // Checked here for the readers in common. A chain of 1000 bones passes, one of
                // 1001 doesn't.
                if (scene.GetDepth() > kMaxSceneDepth) return "its bones stand more than a thousand deep";
                RepairScene(scene);
                return problem;
            }
        return "its format isn't known";
    }

    std::mutex m_Mutex;
    int m_nNext = 0;
    std::unordered_map<int, std::unique_ptr<CModelDoc>> m_Documents;
};

} // namespace

IModelDocMeshFileLoader& GetOwnMeshFileLoader() {
    // Made at the first call; the language lets other threads wait until it is done.
    static SceneFileLoader own;
    return own;
}

IModelDocMeshFileLoader& GetMeshFileLoader() {
    // Asked at each call, so a host's loader that turns up later is used from then on.
    if (IModelDocMeshFileLoader* loader = g_pModelDocUtils ? g_pModelDocUtils->GetMeshFileLoader() : nullptr)
        return *loader;
    return GetOwnMeshFileLoader();
}
