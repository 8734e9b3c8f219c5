/*
 * Sets up the global data model and its start and stop as an app system, keeps the table of
 * element classes by type name, and finds elements by id. Classes are entered through
 * AddElementClass, whether singly, from a module's list or for a substitute type. The id index is
 * separate from the handle table and may hold hidden elements, so a lookup asks GetElement whether
 * an entry counts.
 */
#include "datamodel/datamodel.h"

#include "datamodel/element.h"
#include "datamodel/framework.h"
#include "iface/filesystem.h"
#include "morv0/logging.h"
#include "schemalib/class_list.h"

#include <cstring>

// Never destroyed, since handles that others hold count themselves until the very end.
CDataModel* const g_pDataModel = new CDataModel;
// Globals of one source file are initialised from top to bottom, so the data model exists before
// the framework is made.
CDmElementFramework* const g_pDmElementFramework = new CDmElementFramework;

CDataModel::CDataModel()
    : m_AttributePool(sizeof(CDmAttribute), 4096, alignof(CDmAttribute), "CDmAttribute pool"),
      m_ValuePool(16, 1024, 16, "16-byte data pool") {
    AddElementClass("DmElement", CDmElement::s_classInfo);
    AddElementClass("DmeElement", CDmElement::s_classInfo);
}

// --- App system -----------------------------------------------------------------------------------------

bool CDataModel::Connect(CreateInterfaceFn factory) {
    if (factory(IFileSystem::VERSION, nullptr)) return true;
    Warning("DataModel needs the file system to function\n");
    return false;
}

void* CDataModel::QueryInterface(const char* name) { return strcmp(name, VERSION) == 0 ? this : nullptr; }

int CDataModel::Init() {
    InstallSerializers();
    return 1;
}

void CDataModel::Shutdown() {
    // Undo goes first, since elements that it still needs would only be hidden, not destroyed, by
    // the search for orphans.
    WipeUndo();
    RunPendingOrphanSearch();
    if (GetElementCount() > 0) Warning("CDataModel:  %i elements left in memory!!!\n", GetElementCount());
}

// --- Classes of elements --------------------------------------------------------------------------------

void CDataModel::AddElementClasses(const ClassList& classes, bool standard) {
    for (const ClassListRow& row : classes.classes) {
        const ClassInfo* info = row.Get();
        if (info && info->DerivesFrom(CDmElement::s_classInfo) && !(standard && HasElementFactory(info->Name())))
            AddElementClass(info->Name(), *info);
    }
}

void CDataModel::AddElementClass(TextView type, const ClassInfo& info) {
    // A new entry starts with a null info, which is set below. Entering the same class again is
    // silent; another class warns and takes the name over, and the entry's listeners stay.
    const auto [found, isNew] = m_Classes.try_emplace(std::string(type));
    if (!isNew && found->second.info != &info)
        Warning("Factory for element type '%s' already exists\n", found->first.c_str());
    found->second.info = &info;
}

void CDataModel::AddElementTypeLike(TextView type, const ClassInfo& info) {
    AddElementClass(type, info);
    // The entry is sure to be found, as AddElementClass has just made or updated it.
    m_Classes.find(type)->second.keepsTypeName = true;
}

const ClassInfo* CDataModel::FindElementClass(TextView type) const {
    const auto found = m_Classes.find(type);
    return found == m_Classes.end() ? nullptr : found->second.info;
}

void CDataModel::AddFactoryListener(TextView type, IDmElementFactoryListener* listener) {
    for (auto& [name, elementClass] : m_Classes)
        if ((type.empty() || NoCaseEqual()(name, type)) && !elementClass.listeners.HasElement(listener))
            elementClass.listeners.push_back(listener);
}

void CDataModel::RemoveFactoryListener(TextView type, IDmElementFactoryListener* listener) {
    for (auto& [name, elementClass] : m_Classes)
        if (type.empty() || NoCaseEqual()(name, type)) elementClass.listeners.FindAndRemove(listener);
}

// --- Finding elements -----------------------------------------------------------------------------------

const char* CDataModel::GetElementName(DmElementHandle_t handle) const {
    const CDmElement* element = GetElement(handle);
    return element ? element->GetName() : "";
}

CUtlSymbolLarge CDataModel::GetElementType(DmElementHandle_t handle) const {
    const CDmElement* element = GetElement(handle);
    return element ? element->GetType() : CUtlSymbolLarge();
}

DmElementHandle_t CDataModel::FindElement(const DmElementId_t& id) const {
    IndexedElement found{};
    const auto [first, last] = m_ElementsById.equal_range(id);
    // The lowest order wins among the elements that are neither hidden nor gone: with orders 3
    // (hidden), 5 and 9 the result is 5. With none, the handle stays invalid.
    for (auto i = first; i != last; ++i)
        if (GetElement(i->second.handle) && (!found.handle || i->second.order < found.order)) found = i->second;
    return found.handle;
}

void CDataModel::AddToIdIndex(DmElementHandle_t handle, const DmElementId_t& id) {
    // The number only grows, so an element that is taken out and entered again counts as the
    // newest of its id.
    m_ElementsById.emplace(id, IndexedElement{handle, m_nIndexedElements++});
}

void CDataModel::RemoveFromIdIndex(DmElementHandle_t handle, const DmElementId_t& id) {
    const auto [first, last] = m_ElementsById.equal_range(id);
    // Several elements may share an id, so the handle picks the entry. The id must be the one that
    // the element was entered under, else nothing is removed.
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second.handle == handle; });
    if (found != last) m_ElementsById.erase(found);
}
