/*
 * Holds one typed value or array for an element and carries out its creation, changes and reading.
 * The type sits in the flags and tells which C++ type lies behind the untyped storage pointer, so
 * the two have to be changed together. A value passes from `SetValue`, which converts it to the
 * attribute's type where needed, to `StoreValue`, which can refuse it, records undo and keeps the
 * model's references up to date. Reading as another type converts a copy or falls back to a
 * default.
 */
#include "datamodel/attribute.h"

#include "datamodel/change.h"
#include "datamodel/framework.h"
#include "datamodel/renamings.h"
#include "datamodel/undorecords.h"
#include "datamodel/values.h"
#include "morv0/logging.h"

#include <new>

// --- Life -----------------------------------------------------------------------------------------------

CDmAttribute* CDmAttribute::Create(CDmElement& owner, DmAttributeType_t type, CUtlSymbolLarge name, void* storage) {
    return new (g_pDataModel->m_AttributePool.Alloc()) CDmAttribute(owner, type, name, storage);
}

void CDmAttribute::Destroy(CDmAttribute* attribute) {
    attribute->~CDmAttribute();
    g_pDataModel->m_AttributePool.Free(attribute);
}

CDmAttribute::CDmAttribute(CDmElement& owner, DmAttributeType_t type, CUtlSymbolLarge name, void* storage)
    : m_pStorage(storage), m_pOwner(&owner), m_nFlags(uint32_t(type)), m_Name(name) {
    if (RefersToElements(type)) AddFlag(DMATTRIBUTE_STRUCTURE);
    // Storage from outside keeps its value and its owner: no default is written, and the
    // destructor doesn't free it.
    if (storage)
        AddFlag(DMATTRIBUTE_EXTERNAL);
    else
        AllocateStorage();
}

CDmAttribute::~CDmAttribute() {
    ReleaseHandle();
    if (!IsFlagSet(DMATTRIBUTE_EXTERNAL)) FreeStorage();
}

// Most values fit into the attribute itself. Nearly all others have 9 to 16 bytes and come from a pool.
static bool FitsAttribute(size_t size) { return size <= 8; }
static bool FitsPool(size_t size) { return size <= 16; }

void CDmAttribute::AllocateStorage() {
    WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        using Storage = DmStorage<T>;
        // A storage of 8 bytes lies in the attribute, one of 12 in the pool and one of 24 on the
        // heap. `FreeStorage` has to decide in the same way.
        m_pStorage = FitsAttribute(sizeof(Storage)) ? m_SmallStorage
                     : FitsPool(sizeof(Storage))    ? g_pDataModel->m_ValuePool.Alloc()
                                                    :
                                                 operator new(sizeof(Storage));
        new (m_pStorage) Storage();
        // Written directly, without undo or notification. The cast needs the value to lie at the
        // start of its storage, also for a reference, which keeps an element type beside it.
        if constexpr (!kIsDmArray<T>) *static_cast<T*>(m_pStorage) = DmValueType<T>::Default();
    });
}

void CDmAttribute::FreeStorage() {
    WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        using Storage = DmStorage<T>;
        // The destructor runs in all three cases; only the memory is handled differently. The
        // flags must still have the type that the storage was made with.
        static_cast<Storage*>(m_pStorage)->~Storage();
        if (FitsAttribute(sizeof(Storage))) return;
        if (FitsPool(sizeof(Storage)))
            g_pDataModel->m_ValuePool.Free(m_pStorage);
        else
            operator delete(m_pStorage);
    });
}

DmAttributeHandle_t CDmAttribute::GetHandle() {
    // Made on the first request and then kept. After a failure the handle stays null, so the next
    // call tries again.
    if (!m_hHandle) {
        m_hHandle = g_pDataModel->m_Attributes.Add(this);
        if (!m_hHandle)
            Warning("ERROR: Unable to create an attribute handle! Save, quit, restart and clean up your file to have "
                    "fewer elements!\n");
    }
    return m_hHandle;
}

void CDmAttribute::ReleaseHandle() {
    g_pDataModel->m_Attributes.Remove(m_hHandle);
    m_hHandle = {};
}

// --- Name, type and flags -------------------------------------------------------------------------------

const char* CDmAttribute::GetTypeString(DmAttributeType_t type) {
    if (!IsValueType(type) && !IsArrayType(type)) return "unknown";
    return WithDmType(type, []<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>)
            return DmValueType<typename DmArrayValue<T>::Type>::arrayName;
        else
            return DmValueType<T>::name;
    });
}

DmAttributeType_t CDmAttribute::FindType(TextView name) {
#define TYPE(T, Code, ...)                                                                                             \
    if (K_stricmp_fast(name, DmValueType<T>::name) == 0) return DmAttributeType_t::Code;                               \
    if (K_stricmp_fast(name, DmValueType<T>::arrayName) == 0) return ArrayTypeOf(DmAttributeType_t::Code);
    DM_VALUE_TYPES(TYPE)
#undef TYPE
    return DmAttributeType_t::Unknown;
}

bool CDmAttribute::IsFollowed(DmTraversalDepth_t depth) const {
    if (!RefersToElements(GetType())) return false;
    // With both the must and the never flag, an attribute is followed at All but not at
    // NotNeverFollow or MustFollow: never outranks must.
    switch (depth) {
    case DmTraversalDepth_t::All: return true;
    case DmTraversalDepth_t::NotNeverFollow: return !IsFlagSet(DMATTRIBUTE_NEVER_FOLLOW);
    case DmTraversalDepth_t::MustFollow:
        return IsFlagSet(DMATTRIBUTE_MUST_FOLLOW) && !IsFlagSet(DMATTRIBUTE_NEVER_FOLLOW);
    case DmTraversalDepth_t::None: break;
    }
    return false;
}

void CDmAttribute::SetName(TextView name) {
    const CUtlSymbolLarge symbol = g_pDataModel->GetSymbol(name);
    // Changing only the case, as from "Name" to "name", skips the search, which might find this
    // very attribute and refuse the renaming.
    if (K_stricmp_fast(GetName(), name) != 0 && m_pOwner->GetAttribute(symbol)) {
        Warning("Tried to rename from '%s' to '%s', but '%s' already exists\n",
                GetName(),
                symbol.String(),
                symbol.String());
        return;
    }
    if (!PrepareForChange()) return;
    if (g_pDataModel->UndoEnabledForElement(m_pOwner))
        g_pDataModel->AddUndoElement(std::make_unique<CUndoAttributeRenameElement>(*this, symbol));
    m_Name = symbol;
    m_pOwner->NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
    g_pDataModel->AddNotifyFlags(DMNOTIFY_STRUCTURE);
}

bool CDmAttribute::ChangeType(DmAttributeType_t type) {
    const DmAttributeType_t oldType = GetType();
    if (type == oldType) return true;
    if (IsFlagSet(DMATTRIBUTE_EXTERNAL)) return false;
    if (IsArrayType(type) || IsArrayType(oldType)) {
        // Ticks were stored as integers once.
        if (oldType == DmAttributeType_t::IntArray && type == DmAttributeType_t::TimeArray)
            return ChangeArray<int32_t, DmeTime_t>(), true;
        if (oldType == DmAttributeType_t::TimeArray && type == DmAttributeType_t::IntArray)
            return ChangeArray<DmeTime_t, int32_t>(), true;
        return false;
    }
    if (!IsValueType(type)) return false;
    WithDmType(oldType, [&]<class Old>(std::type_identity<Old>) {
        const Old value = GetValue<Old>();
        // Goes through `SetValue`, so that the old value can be recorded in its own type and a
        // reference can be taken out of the model before the storage goes.
        ResetToDefault();
        g_pDataModel->CountAttributeReferences(*this, false); // the reset may have been refused
        FreeStorage();
        // Keeps the flags of the low 16 bits except the old type. This must come between freeing
        // and allocating, as both read the type from here.
        m_nFlags = (m_nFlags & 0xffff & ~TYPE_MASK) | uint32_t(type);
        AllocateStorage();
        // Converts to the new type: a float of 2.5 becomes the int 2. Without a conversion the
        // default stays, and the result is still true.
        SetValue(value);
        // The value isn't lost where changes are refused.
        WithDmType(type, [&]<class New>(std::type_identity<New>) {
            if constexpr (DmConversion<New, Old>::exists)
                *static_cast<New*>(m_pStorage) = DmConversion<New, Old>::Get(value);
        });
    });
    return true;
}

template <class From, class To> void CDmAttribute::ChangeArray() {
    // Nothing here asks whether the attribute may change or records undo: the values are copied
    // out, the storage is rebuilt and the converted values are written straight in.
    const CUtlVector<From> values = GetValue<CUtlVector<From>>();
    FreeStorage();
    m_nFlags = (m_nFlags & ~TYPE_MASK) | uint32_t(DmValueType<CUtlVector<To>>::type);
    AllocateStorage();
    for (const From& value : values)
        static_cast<CUtlVector<To>*>(m_pStorage)->push_back(DmConversion<To, From>::Get(value));
}

// --- Changes --------------------------------------------------------------------------------------------

bool CanChange(const CDmAttribute& attribute) {
    if (attribute.IsFlagSet(DMATTRIBUTE_READ_ONLY)) return false;
    const DmFrameworkPhase_t phase = g_pDmElementFramework->GetPhase();
    // Relies on the order of the phases: through Resolve everything that isn't read-only can
    // change, in Operate just what lacks the structure flag, and later nothing.
    return phase <= DmFrameworkPhase_t::Resolve ||
           (phase == DmFrameworkPhase_t::Operate && !attribute.IsFlagSet(DMATTRIBUTE_STRUCTURE));
}

bool CDmAttribute::PrepareForChange() {
    if (!CanChange(*this)) return false;
    // The owner is told before the first change and not again while the changed flag stays set, so
    // the flag must be tested before it is set below.
    if (IsFlagSet(DMATTRIBUTE_HAS_LISTENERS) && !IsFlagSet(DMATTRIBUTE_CHANGED))
        m_pOwner->OnAttributeAboutToChange(this);
    RemoveFlag(DMATTRIBUTE_NOT_SAVED_UNTIL_CHANGED);
    AddFlag(DMATTRIBUTE_CHANGED | DMATTRIBUTE_CHANGED_FOR_OPERATORS);
    m_pOwner->MarkDirty();
    return true;
}

// Goes up with each string that `StoreValue` puts into an attribute its owner takes for its name,
// so an unchanged count means no such store in between.
static uint64_t s_nRenamings = 0;
uint64_t GetRenamingCount() { return s_nRenamings; }

template <class T> void CDmAttribute::StoreValue(const T& value) {
    constexpr bool isReference = std::is_same_v<T, DmElementHandle_t>;
    if constexpr (isReference)
        if (!AcceptsElement(GetElementTypeSymbol(), value)) return;
    DmChange change(*this, DMNOTIFY_VALUE);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(std::make_unique<CUndoAttributeSetValueElement<T>>(*this, value));
    T& stored = *static_cast<T*>(m_pStorage);
    // The old reference must be taken out before it is overwritten, as `stored` is what still
    // tells which element it was; the new one is entered afterwards.
    if constexpr (isReference) g_pDataModel->RemoveAttributeReference(stored, *this);
    stored = value;
    if constexpr (isReference) g_pDataModel->AddAttributeReference(stored, *this);
    if constexpr (std::is_same_v<T, CUtlSymbolLarge>) s_nRenamings += m_pOwner->IsNameAttribute(this);
}

template <class T> void CDmAttribute::SetValue(const T& value) {
    if (HasType<T>()) {
        // An equal value leaves no trace in undo or notifications. A float NaN equals nothing,
        // itself included, so it is stored every time.
        if (!(*static_cast<const T*>(m_pStorage) == value)) StoreValue(value);
        return;
    }
    // Undo keeps values of the attribute's own type, so that it brings back 2.5 and not the 2 that an int would be.
    WithDmType(GetType(), [&]<class Own>(std::type_identity<Own>) {
        if constexpr (DmConversion<Own, T>::exists) StoreValue<Own>(DmConversion<Own, T>::Get(value));
    });
}

void CDmAttribute::SetValue(const char* text) { SetValue(g_pDataModel->GetSymbol(text)); }

void CDmAttribute::SetValueOfType(DmAttributeType_t type, const void* value) {
    if (!IsValueType(type) && !IsArrayType(type)) return;
    WithDmType(type, [&]<class T>(std::type_identity<T>) {
        // A single value is converted if need be, but an array must have exactly the attribute's
        // type: otherwise the array reference is unbound and the copy does nothing.
        if constexpr (kIsDmArray<T>)
            CDmArrayRef<typename DmArrayValue<T>::Type>(this).CopyArray(*static_cast<const T*>(value));
        else
            SetValue(*static_cast<const T*>(value));
    });
}

void CDmAttribute::ResetToDefault() {
    WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>) {
            CDmArrayRef<typename DmArrayValue<T>::Type>(this).CopyArray({});
        } else
            SetValue(DmValueType<T>::Default());
    });
}

void CDmAttribute::SetElementTypeSymbol(CUtlSymbolLarge elementType) {
    if (GetType() == DmAttributeType_t::Element)
        static_cast<DmElementStorage_t*>(m_pStorage)->elementType = elementType;
    else if (GetType() == DmAttributeType_t::ElementArray)
        static_cast<DmElementArrayStorage_t*>(m_pStorage)->elementType = elementType;
}

CUtlSymbolLarge CDmAttribute::GetElementTypeSymbol() const {
    if (GetType() == DmAttributeType_t::Element) return static_cast<DmElementStorage_t*>(m_pStorage)->elementType;
    if (GetType() == DmAttributeType_t::ElementArray)
        return static_cast<DmElementArrayStorage_t*>(m_pStorage)->elementType;
    return {};
}

// --- Reading --------------------------------------------------------------------------------------------

template <class T> DmRead<T> CDmAttribute::GetOtherValue() const {
    // Static because a DmRead that is a reference has to point at something that outlives the
    // call.
    static const T none = [] {
        if constexpr (kIsDmArray<T>)
            return T();
        else
            return DmValueType<T>::Default();
    }();
    // A converted value is a local copy, so only types that are read by value can be converted;
    // the others go on to the message and the default.
    if constexpr (!std::is_reference_v<DmRead<T>>) {
        T value = none;
        if (WithDmType(GetType(), [&]<class Own>(std::type_identity<Own>) {
                if constexpr (DmConversion<T, Own>::exists)
                    value = DmConversion<T, Own>::Get(*static_cast<const Own*>(m_pStorage));
                return DmConversion<T, Own>::exists;
            }))
            return value;
    }
    Msg(" * Requested DmAttribute of value of type \"%s\" From DmAttribute \"%s\" which is type \"%s\"\n",
        GetTypeString(DmValueType<T>::type),
        GetName(),
        GetTypeString());
    return none;
}

// Leaves `out` untouched when there is no conversion, so callers need a value in it beforehand.
template <class T> void CDmAttribute::ConvertValue(T* out) const {
    WithDmType(GetType(), [&]<class Own>(std::type_identity<Own>) {
        if constexpr (DmConversion<T, Own>::exists)
            *out = DmConversion<T, Own>::Get(*static_cast<const Own*>(m_pStorage));
    });
}

std::span<const DmElementHandle_t> CDmAttribute::GetReferences() const {
    // A single reference gives a span of one even when it is null. The spans point into the
    // storage, and that of an array lasts only until the array changes.
    if (HasType<DmElementHandle_t>()) return {&static_cast<const DmElementStorage_t*>(m_pStorage)->value, 1};
    if (HasType<CUtlVector<DmElementHandle_t>>()) return *static_cast<const DmElementArrayStorage_t*>(m_pStorage);
    return {};
}

bool CDmAttribute::IsValueValid() const {
    return WithDmType(GetType(), [&]<class T>(std::type_identity<T>) { return IsDmValueFinite(GetValue<T>()); });
}

bool CDmAttribute::IsEqual(const CDmAttribute& other) const {
    return GetType() == other.GetType() && WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
               return *static_cast<const T*>(m_pStorage) == *static_cast<const T*>(other.m_pStorage);
           });
}

int CDmAttribute::GetElementCount() const {
    return WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>)
            return static_cast<const T*>(m_pStorage)->Count();
        else
            return 0;
    });
}

// Setting is instantiated for single values only, as arrays change through `CDmArrayRef`; reading
// covers both.
#define FUNCTIONS(T, ...)                                                                                              \
    template void CDmAttribute::SetValue(const T&);                                                                    \
    template void CDmAttribute::ConvertValue(T*) const;                                                                \
    template DmRead<T> CDmAttribute::GetOtherValue<T>() const;                                                         \
    template DmRead<CUtlVector<T>> CDmAttribute::GetOtherValue<CUtlVector<T>>() const;
DM_VALUE_TYPES(FUNCTIONS)
