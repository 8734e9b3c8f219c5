#pragma once
// Reading and changing the arrays of attributes.
//
//     CDmArrayRef<float> weights(element->GetAttribute("weights"));
//     if (weights.IsValid()) weights.AddToTail(0.5f);
//
// Reading works as on a CUtlVector, and `Get()` is one. Changes are those of attributes: recorded, reported, and
// refused in the same cases; an insertion that is refused returns -1. Indices and counts outside the array are refused
// too. An array that isn't bound to an attribute is empty and refuses every change.

#include "datamodel/attribute.h"

#include <span>

template <class T> class CDmArrayRef {
public:
    using Value = VectorElement<T>; // T, or one byte for a bool
    using Array = DmStorage<CUtlVector<T>>;

    CDmArrayRef() = default;
    explicit CDmArrayRef(CDmAttribute* attribute) { Init(attribute); }
    // The element's attribute of that name, which is made when `addMissing` is true and there is none.
    CDmArrayRef(CDmElement* element, TextView name, bool addMissing = false) { Init(element, name, addMissing); }

    // Not bound afterwards when the attribute is null or has another type.
    void Init(CDmAttribute* attribute);
    void Init(CDmElement* element, TextView name, bool addMissing = false);
    bool IsValid() const { return m_pAttribute; }
    CDmAttribute* GetAttribute() const { return m_pAttribute; }

    // --- Reading ---

    const CUtlVector<T>& Get() const { return m_pArray ? *m_pArray : Empty(); }
    operator std::span<const Value>() const { return Get(); }
    int Count() const { return Get().Count(); }
    bool IsEmpty() const { return Get().empty(); }
    const Value& operator[](int index) const { return Get()[index]; }
    auto begin() const { return Get().begin(); }
    auto end() const { return Get().end(); }
    int Find(const T& value) const { return Get().Find(value); } // the first that is equal, or -1

    // --- Changing ---

    int AddToTail(const T& value) { return InsertBefore(Count(), value); }
    int AddToTail() { return InsertMultipleBefore(Count(), 1); }
    int InsertBefore(int index, const T& value);
    int InsertMultipleBefore(int index, int count); // as new attributes have them

    void Set(int index, const T& value);
    void SetMultiple(int index, std::span<const Value> values); // within the array
    void SetMultiple(int index, int count, const Value* values) { SetMultiple(index, {values, size_t(count)}); }
    void Swap(int i, int j);

    void Remove(int index) {
        if (index >= 0 && index < Count()) RemoveMultiple(index, 1);
    }
    void RemoveMultiple(int index, int count);
    void FastRemove(int index); // moves the last value into the gap
    void RemoveAll();           // keeps the memory
    void Purge();               // gives it back
    void SetCount(int count);
    void EnsureCount(int count) {
        if (Count() < count) SetCount(count);
    }

    void CopyArray(std::span<const Value> values); // replaces the array
    void CopyArray(const Value* values, int count) { CopyArray({values, size_t(count)}); }
    void SwapArray(CUtlVector<T>& other); // exchanges the array for another
    void EnsureCapacity(int count) {
        if (m_pArray) m_pArray->reserve(count);
    }

protected:
    static const CUtlVector<T>& Empty();

    Array* m_pArray = nullptr;
    CDmAttribute* m_pAttribute = nullptr;
};

// An array of references to elements of a class.
template <class Class = CDmElement> class CDmElementArrayRef : public CDmArrayRef<DmElementHandle_t> {
public:
    using CDmArrayRef::CDmArrayRef;
    Class* GetElement(int index) const; // null when it is gone, or of another class
};

// An array of any type.
class CDmGenericArrayRef {
public:
    explicit CDmGenericArrayRef(CDmAttribute* attribute = nullptr) { Init(attribute); }
    void Init(CDmAttribute* attribute) {
        m_pAttribute = attribute && IsArrayType(attribute->GetType()) ? attribute : nullptr;
    }
    bool IsValid() const { return m_pAttribute; }
    CDmAttribute* GetAttribute() const { return m_pAttribute; }

    int GetElementCount() const { return m_pAttribute ? m_pAttribute->GetElementCount() : 0; }
    const void* GetElementAddress(int index) const;
    // Values of another type than the array's change nothing.
    void Set(int index, DmAttributeType_t valueType, const void* value) { SetMultiple(index, 1, valueType, value); }
    void SetMultiple(int index, int count, DmAttributeType_t valueType, const void* values);
    void SetCount(int count);
    void RemoveAll();

private:
    CDmAttribute* m_pAttribute = nullptr;
};
