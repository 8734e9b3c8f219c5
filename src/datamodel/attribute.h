#pragma once
// An attribute: a named, typed value of an element.
//
// Every change goes through the attribute, which records it for undo, keeps track of who refers to whom, and tells its
// element. A change is refused, without a word, while the attribute is read-only or while operators run that must not
// change it. Arrays are changed through array.h.

#include "datamodel/valuetypes.h"

#include <cstddef>
#include <span>
#include <string>

class CDmElement;

enum DmAttributeFlags_t : uint32_t {
    DMATTRIBUTE_READ_ONLY = 0x40,
    DMATTRIBUTE_NOT_SAVED = 0x80,
    DMATTRIBUTE_CHANGED = 0x100,       // since its element was resolved
    DMATTRIBUTE_NOTIFY = 0x200,        // its element's OnAttributeChanged and so on are called
    DMATTRIBUTE_EXTERNAL = 0x400,      // the value is a member of the element, which it can't outlive or leave
    DMATTRIBUTE_STRUCTURE = 0x800,     // operators can't change it: references and names
    DMATTRIBUTE_MUST_FOLLOW = 0x1000,  // what it refers to belongs to its element
    DMATTRIBUTE_NEVER_FOLLOW = 0x2000, // what it refers to doesn't, and needn't know of changes
    DMATTRIBUTE_HAS_LISTENERS = 0x4000,
    DMATTRIBUTE_CHANGED_FOR_OPERATORS = 0x8000, // since operators were sorted
    DMATTRIBUTE_NOT_SAVED_UNTIL_CHANGED = 0x20000,
};

// Which references an operation on elements goes along.
enum class DmTraversalDepth_t : int {
    All = 0,
    NotNeverFollow = 1, // all but those flagged DMATTRIBUTE_NEVER_FOLLOW
    MustFollow = 2,     // only those flagged DMATTRIBUTE_MUST_FOLLOW
    None = 3,
};

class CDmAttribute {
public:
    CDmAttribute(const CDmAttribute&) = delete;

    const char* GetName() const { return m_Name.String(); }
    CUtlSymbolLarge GetNameSymbol() const { return m_Name; }
    // Refused, with a warning, when the element has another attribute of that name.
    void SetName(TextView name);

    DmAttributeType_t GetType() const { return DmAttributeType_t(m_nFlags & TYPE_MASK); }
    const char* GetTypeString() const { return GetTypeString(GetType()); } // as "float_array"
    static const char* GetTypeString(DmAttributeType_t type);              // or "unknown"
    static DmAttributeType_t FindType(TextView name);                      // in any case
    // Keeps the value as far as the new type can hold it. False for members of elements, and between arrays other than
    // those of int and time.
    bool ChangeType(DmAttributeType_t type);

    uint32_t GetFlags() const { return m_nFlags & ~TYPE_MASK; }
    bool IsFlagSet(uint32_t flags) const { return m_nFlags & flags; } // any of them
    void AddFlag(uint32_t flags) { m_nFlags |= flags & ~TYPE_MASK; }
    void RemoveFlag(uint32_t flags) { m_nFlags &= ~flags | TYPE_MASK; }
    bool IsSaved() const { return !IsFlagSet(DMATTRIBUTE_NOT_SAVED | DMATTRIBUTE_NOT_SAVED_UNTIL_CHANGED); }
    bool IsFollowed(DmTraversalDepth_t depth) const; // never for values that aren't references

    CDmElement* GetOwner() const { return m_pOwner; }
    CDmAttribute* NextAttribute() const { return m_pNext; } // of the same element
    DmAttributeHandle_t GetHandle();

    // --- Values ---

    // Int, float, bool and time convert into each other, and so do qangle and quaternion. Any other type is reported
    // and gives the value that a new attribute has.
    template <class T> DmRead<T> GetValue() const {
        return HasType<T>() ? *static_cast<const T*>(m_pStorage) : GetOtherValue<T>();
    }
    // The same, but leaves `out` as it is, silently, where nothing converts.
    template <class T> void ConvertValue(T* out) const;
    // The element referred to: null when there is none, or one of another class.
    template <class Class = CDmElement> Class* GetValueElement() const;

    // All elements that the value refers to, also those that are gone.
    std::span<const DmElementHandle_t> GetReferences() const;

    // Converts as GetValue does; a value that can't be converted, or isn't new, changes nothing. So does an element
    // that the attribute doesn't accept.
    template <class T> void SetValue(const T& value);
    void SetValue(const char* text);
    void SetValueOfType(DmAttributeType_t type, const void* value); // arrays take their own type only
    void SetValueFromAttribute(const CDmAttribute& source) { SetValueOfType(source.GetType(), source.m_pStorage); }
    void SetValueFromString(TextView text); // as a text document has it; the default when it can't be read
    std::string GetValueAsString() const;
    void ResetToDefault();

    // Which elements a reference accepts from now on: those of the class and derived ones. Null is any.
    void SetElementTypeSymbol(CUtlSymbolLarge elementType);
    CUtlSymbolLarge GetElementTypeSymbol() const;

    // No float of the value is infinite or not a number.
    bool IsValueValid() const;
    bool IsEqual(const CDmAttribute& other) const; // in type and value
    int GetElementCount() const;                   // of an array, else 0

    // --- Stored values: text or binary, as the buffer is ---

    bool Serialize(CUtlBuffer& buffer) const;
    bool SerializeElement(int index, CUtlBuffer& buffer) const; // one value of an array
    bool Unserialize(CUtlBuffer& buffer);                       // false, with the old value, when it can't be read
    bool UnserializeElement(CUtlBuffer& buffer);                // appends one value to an array
    bool UnserializeElementAt(int index, CUtlBuffer& buffer);
    bool MatchesSerializedValue(CUtlBuffer& buffer) const;
    static bool SkipSerializedValue(CUtlBuffer& buffer, DmAttributeType_t type);
    bool IsMultiLineText() const; // begins on a line of its own

    // --- For the data model and array.h ---

    bool PrepareForChange(); // false when a change is refused; else marks the attribute and its element
    void FinishUnserialize();
    void* GetStorage() const { return m_pStorage; }

private:
    friend class CDmElement;
    friend class CDataModel;
    friend class DmChange;
    friend class CUndoAttributeAddRemove;
    static constexpr uint32_t TYPE_MASK = 0x3f;

    // A null storage is replaced by one of the attribute's own.
    static CDmAttribute* Create(CDmElement& owner, DmAttributeType_t type, CUtlSymbolLarge name, void* storage);
    static void Destroy(CDmAttribute* attribute);
    CDmAttribute(CDmElement& owner, DmAttributeType_t type, CUtlSymbolLarge name, void* storage);
    ~CDmAttribute();
    void AllocateStorage();
    void FreeStorage();
    void ReleaseHandle();

    template <class T> bool HasType() const { return GetType() == DmValueType<T>::type; }
    template <class T> DmRead<T> GetOtherValue() const;
    template <class T> void StoreValue(const T& value);
    template <class From, class To> void ChangeArray();

    CDmAttribute* m_pNext = nullptr;
    void* m_pStorage;                       // a DmStorage<T>
    alignas(8) std::byte m_SmallStorage[8]; // where it is, if it fits and is no member
    CDmElement* m_pOwner;
    DmAttributeHandle_t m_hHandle;
    uint32_t m_nFlags;
    CUtlSymbolLarge m_Name;
};
