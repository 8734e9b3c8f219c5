/*
 * Turns assets into entity classes and keeps one class for each asset name. A request goes through
 * FindOrCreateClass, which calls Refresh when the entry is stale; Refresh empties the class, loads
 * the asset according to its extension and hands the content to one of the Populate functions. A
 * change to an asset just marks its entry, and the reading waits for the next request. The class
 * objects belong to m_GameData and the entries refer to them, so callers may hold on to a class
 * while its content is replaced.
 */
#include "fgdlib/assetclasses.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mathlib/color.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"

// --- What the assets say --------------------------------------------------------------------------------

static CFGDVariable& AddField(CFGDClass& fgdClass, const char* name, const char* group) {
    // The field belongs to the game data and isn't in the class yet. Callers set its type before
    // they pass it to AddVariable, which looks at the type to decide whether a field of the same
    // name is replaced, merged or removed.
    CFGDVariable& field = fgdClass.m_Owner.CreateVariable();
    field.m_Name = name;
    field.m_Metadata.SetMemberString("group", group);
    field.m_Metadata.SetMemberBool("serialization_disabled", true);
    field.m_Metadata.FindOrCreateMember("default_color")->SetColor({200, 200, 0, 255});
    field.m_Metadata.SetMemberInt("sort_priority", 10);
    return field;
}

// Serves inputs and outputs alike. Ports are appended without a search for the name, unlike
// fields, which go through AddVariable.
template <class InputOutput>
static void AddPort(std::vector<InputOutput>& ports, const char* name, const char* description,
                    FGDIOType type = FGD_IO_VOID) {
    ports.push_back({{name, type, InputOutput::FROM_ASSET, description}});
}

// The members or elements below a key; none when it is missing.
template <class Visit> static void ForEachMember(const KeyValues3& table, const CKV3MemberName& key, Visit&& visit) {
    const KeyValues3* members = table.FindMember(key);
    for (int i = 0; members && i < members->GetMemberCount(); ++i)
        visit(members->GetMemberName(i), *members->GetMember(i));
}
template <class Visit> static void ForEachElement(const KeyValues3& table, const CKV3MemberName& key, Visit&& visit) {
    const KeyValues3* elements = table.FindMember(key);
    for (int i = 0; elements && i < elements->GetArrayElementCount(); ++i) visit(*elements->GetArrayElement(i));
}

void PopulateFGDClassFromExample(CFGDClass& fgdClass, const KeyValues3& data) {
    ForEachMember(data, "keys", [&](const char* name, const KeyValues3& key) {
        CFGDVariable& field = AddField(fgdClass, name, "+Example");
        field.m_LongName = key.GetMemberString("friendly_name");
        field.m_Description = key.GetMemberString("description");
        // Parse resets the type first, so a text that it rejects leaves the field without a type.
        // The field is added all the same.
        field.m_Type.Parse(key.GetMemberString("type"));
        fgdClass.AddVariable(field);
    });
    ForEachMember(data, "inputs", [&](const char* name, const KeyValues3& input) {
        AddPort(fgdClass.m_Inputs, name, input.GetMemberString("description"));
    });
    ForEachMember(data, "outputs", [&](const char* name, const KeyValues3& output) {
        AddPort(fgdClass.m_Outputs, name, output.GetMemberString("description"));
    });
}

// An array gets the shape that CFGDVariableType::Parse produces: the outer type first, then the
// element type. An array of PVAL_INT becomes FGD_ARRAY with the elements {FGD_INTEGER}.
static CFGDVariableType TypeOfGraphVariable(const CPulseValueFullType& variable) {
    constexpr struct {
        PulseValueType_t value;
        FGDType type;
    } types[] = {
        {PulseValueType_t::PVAL_BOOL, FGD_BOOLEAN},
        {PulseValueType_t::PVAL_INT, FGD_INTEGER},
        {PulseValueType_t::PVAL_FLOAT, FGD_FLOAT},
        {PulseValueType_t::PVAL_STRING, FGD_STRING},
        {PulseValueType_t::PVAL_ANY, FGD_STRING},
        {PulseValueType_t::PVAL_VEC3, FGD_VECTOR},
        {PulseValueType_t::PVAL_EHANDLE, FGD_TARGET_DESTINATION},
        {PulseValueType_t::PVAL_RESOURCE, FGD_RESOURCE},
        {PulseValueType_t::PVAL_SNDEVT_GUID, FGD_NONE},
    };
    for (const auto& row : types) {
        if (row.value != variable.m_nType) continue;
        // The subtype matters for resources alone, where it becomes the parameter. Other rows get
        // an empty one.
        CFGDVariableType type{row.type, {}, row.type == FGD_RESOURCE ? variable.m_Subtype : CUtlString()};
        if (variable.m_bIsArray) {
            type.elements = {row.type};
            type.type = FGD_ARRAY;
        }
        return type;
    }
    // A value type without a row gives an empty type, and the caller still adds the field.
    return {};
}

void PopulateFGDClassFromPulse(CFGDClass& fgdClass, std::span<const PulseInterfacePart_t> graph) {
    using Part = PulseInterfacePart_t;
    for (const Part& part : graph) {
        // Parts that aren't public leave no trace in the class.
        if (!part.isPublic) continue;
        const char *name = part.name.c_str(), *description = part.description.c_str();
        switch (part.kind) {
        case Part::NONE: break;
        // What the graph offers as a method is something that others call, hence an input of the
        // entity.
        case Part::METHOD: AddPort(fgdClass.m_Inputs, name, description); break;
        case Part::OUTPUT: AddPort(fgdClass.m_Outputs, name, description); break;
        case Part::VARIABLE: {
            CFGDVariable& field = AddField(fgdClass, name, "+Pulse");
            field.m_LongName = name;
            field.m_Description = description;
            field.m_KV3Default = part.defaultValue;
            field.m_Type = TypeOfGraphVariable(part.valueType);
            fgdClass.AddVariable(field);
            break;
        }
        case Part::OUTPUT_CONNECTION:
            fgdClass.m_Bindings.push_back({"", name, part.targetEntity, part.targetInput, part.parameter});
            break;
        // The opposite direction of a connection. A connection leads from the part's own name to
        // an input of a target entity; a handler starts at another entity's output and leads to
        // the part's own name.
        case Part::OUTPUT_HANDLER:
            fgdClass.m_OutputHandlers.push_back({part.entity, part.output, "", name, part.parameter});
            break;
        }
    }
}

// Each actor becomes a key that names a target entity, and each event of the type "firetrigger" in
// its channels becomes an output. Other events are passed over.
void PopulateFGDClassFromKCD(CFGDClass& fgdClass, const KeyValues3& scene) {
    ForEachElement(scene, "actors", [&](const KeyValues3& actor) {
        CFGDVariable& field = AddField(fgdClass, actor.GetMemberString("name"), "+Actors");
        field.m_LongName = field.m_Name;
        field.m_Description = "One of the actors referenced in the KCD";
        field.m_Type.type = FGD_TARGET_DESTINATION;
        fgdClass.AddVariable(field);

        ForEachElement(actor, "channels", [&](const KeyValues3& channel) {
            ForEachElement(channel, "events", [&](const KeyValues3& event) {
                const char* name = event.GetMemberString("name");
                // The comparison gives zero for equal texts, whatever their case. The event's name
                // serves as the description too.
                if (!K_stricmp_fast(event.GetMemberString("type"), "firetrigger"))
                    AddPort(fgdClass.m_Outputs, name, name, FGD_IO_TARGET);
            });
        });
    });
}

// --- The registry ---------------------------------------------------------------------------------------

CFGDClass& CFGDFromAssetRegistry::FindOrCreateClass(const CResourceName& name) {
    // The lookup makes an empty slot for a new name, which is filled below. The map holds
    // pointers, so an entry stays where it is when others are added.
    std::unique_ptr<AssetFGDEntry>& entry = m_Entries[name.Get()];
    if (!entry) {
        entry = std::make_unique<AssetFGDEntry>(m_GameData.CreateClass(name.Get()));
        entry->name = name;
    }
    // A new entry starts out stale, so the first request also loads the asset here.
    if (entry->isStale) Refresh(*entry);
    return entry->fgdClass;
}

// A scene that doesn't exist gives an empty class without a message; the warning is for a file
// that is there but can't be read.
static void LoadScene(CFGDClass& fgdClass, const char* path) {
    CKeyValues3Context scene;
    CUtlString error;
    if (LoadKV3FromFile(&scene, &error, g_pFullFileSystem, path, "CONTENT"))
        PopulateFGDClassFromKCD(fgdClass, *scene.Root());
    else if (g_pFullFileSystem->FileExists(path, "CONTENT"))
        Warning("WARNING: PopulateFGDClassFromKCD: Failed to read '%s': %s\n", path, error.c_str());
}

// Marking the entries is what brings the resources back: the next request loads them again. Until
// then the classes keep their old content.
void CFGDFromAssetRegistry::ReleaseAssets() {
    for (const auto& [name, entry] : m_Entries) {
        entry->resource.RemoveAll();
        entry->isStale = true;
    }
}

void CFGDFromAssetRegistry::Refresh(AssetFGDEntry& entry) {
    // Leaves the entry stale, so a request that comes once the host is there tries again.
    if (!g_pResourceSystem || !g_pFullFileSystem) return; // there is no host
    // Cleared before loading, so an asset that fails to load isn't tried again at each request,
    // but after the next change notice or ReleaseAssets.
    entry.isStale = false;
    // The class is emptied in place because callers hold references to it. If a branch below
    // returns early, it stays empty.
    entry.fgdClass.Clear();
    entry.resource.RemoveAll();
    const char* path = entry.name.Get();
    if (entry.name.HasResourceType(ResourceType("kcd"))) {
        // Scenes are read straight from the file, so there is no resource to hold for them.
        LoadScene(entry.fgdClass, path);
    } else if (entry.name.HasResourceType(ResourceType("kdata"))) {
        ResourceBinding_t* resource = g_pResourceSystem->FindOrLoadResource(path, "CAssetDrivenFGDInfo");
        if (!resource || !resource->data) return;
        entry.resource.AddResource(resource);
        const KeyValues3& data = *static_cast<CKeyValues3Context*>(resource->data)->Root();
        // Data files of another kind leave the class empty, though their resource is held.
        if (!K_stricmp_fast(data.GetMemberString("generic_data_type"), "asset_fgd_example"))
            PopulateFGDClassFromExample(entry.fgdClass, data);
    } else if (entry.name.HasResourceType(ResourceType("kpulse"))) {
        ResourceBinding_t* resource = g_pResourceSystem->FindOrLoadResource(path, "CAssetDrivenFGDInfo");
        if (!resource || !resource->data) return;
        entry.resource.AddResource(resource);
        std::vector<PulseInterfacePart_t> parts;
        // What the data pointer means depends on the extension: a KV3 context for kdata, a graph
        // for kpulse. The cast has to match the branch.
        static_cast<IPulseGraphDef*>(resource->data)->CollectInterfaceElements(parts);
        PopulateFGDClassFromPulse(entry.fgdClass, parts);
    }
}

// Passes on the names of reloaded resources; other kinds of change and resources without a name
// are dropped.
void CFGDFromAssetRegistry::OnResourcesChanged(const ResourceChange_t* changes, int count) {
    std::vector<const char*> names;
    for (const ResourceChange_t& change : std::span(changes, size_t(count)))
        if (change.kind == RESOURCE_RELOADED && change.resource && change.resource->name)
            names.push_back(change.resource->name);
    OnAssetsChanged(names);
}

// Names that nobody has requested are skipped. The entries are marked before OnClassesChanged is
// called, once for the whole batch, so an override that requests a class at once gets fresh
// content.
void CFGDFromAssetRegistry::OnAssetsChanged(std::span<const char* const> names) {
    std::vector<AssetFGDEntry*> stale;
    for (const char* name : names) {
        const auto found = m_Entries.find(std::string_view(name));
        if (found == m_Entries.end()) continue;
        found->second->isStale = true;
        stale.push_back(found->second.get());
    }
    if (!stale.empty()) OnClassesChanged(stale);
}
