/*
 * Loads a model from the text of its document and keeps it alive for as long as its resource
 * object exists. Load parses the text, has LoadModel build the result, logs what went wrong and
 * puts the result into a map shared by all resources. GetData hands out a bare pointer into that
 * entry, FindLoadedModel gets from such a model back to all it was made with, and the destructor
 * removes the entry.
 */
#include "modeldata/resourcedata.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"
#include "modelimport/modelimport.h"
#include "modelload/loadedmodel.h"
#include "modelload/modelinterface.h"
#include "morv0/logging.h"

#include <map>
#include <mutex>

namespace {

// What the models of resources were made with.
struct {
    std::mutex mutex;
    // Each key points to the m_Model inside its own value, so it is valid for as long as the entry
    // is there.
    std::map<const CModel*, std::shared_ptr<const LoadedModel_t>> models;
} s_Loaded;

} // namespace

class CModelResource final : public IModelResource {
public:
    FIELDS(CModelResource)
    END_ROOT

    CModelResource() = default;
    // A copy would have the same m_pModel, and the second destructor would find no entry to take
    // out.
    CModelResource(const CModelResource&) = delete;
    ~CModelResource() override {
        if (!m_pModel) return;
        std::shared_ptr<const LoadedModel_t> model; // goes when nobody waits
        std::lock_guard lock(s_Loaded.mutex);
        model = std::move(s_Loaded.models.extract(m_pModel).mapped());
    }

    bool Load(std::string_view text, const char* name, CUtlString* error) override;
    void* GetData() override { return const_cast<CModel*>(m_pModel); }

private:
    const CModel* m_pModel = nullptr;
};
CLASS(CModelResource, void)

bool CModelResource::Load(std::string_view text, const char* name, CUtlString* error) {
    if (!IsModelDocLibInitialized()) {
        *error = "models can't be read before the library is ready";
        return false;
    }
    CModelDoc document(MODELDOC_NO_UNDO);
    if (!document.LoadFromText(text, error)) return false;
    document.WarnOfUnknownTypes(name);
    CModelDocErrorList errors;
    std::shared_ptr<const LoadedModel_t> loaded = LoadModel(document, name, GetMeshFileLoader(), errors);
    // Relies on LoadModel reporting at least one error whenever it returns null. The last one
    // becomes the reason and is taken off the list, so that it isn't logged as well.
    if (!loaded) { // the host reports this one
        *error = errors.m_Errors.back().m_Text;
        errors.m_Errors.pop_back();
    }
    const auto log = [&](const CUtlVector<ModelDocErrorEntry_t>& entries, LogSeverity severity) {
        for (const ModelDocErrorEntry_t& entry : entries)
            LoggingSystem_Log(GetModelDocLog(), severity, "%s: %s\n", name, entry.m_Text.c_str());
    };
    log(errors.m_Errors, LogSeverity::Error);
    log(errors.m_Warnings, LogSeverity::Warning);
    if (!loaded) return false;
    // Moving the shared pointer into the map doesn't move the model, so this address stays good.
    // The destructor counts on an entry for every m_pModel that isn't null.
    m_pModel = &loaded->m_Model;
    std::lock_guard lock(s_Loaded.mutex);
    s_Loaded.models.emplace(m_pModel, std::move(loaded));
    return true;
}

// The result shares ownership, so it remains usable after the resource is gone. Null for a model
// that isn't in the map.
std::shared_ptr<const LoadedModel_t> FindLoadedModel(const CStrongHandle<InfoForResourceTypeCModel>& model) {
    std::lock_guard lock(s_Loaded.mutex);
    const auto found = s_Loaded.models.find(GetResourceData(model));
    return found == s_Loaded.models.end() ? nullptr : found->second;
}
