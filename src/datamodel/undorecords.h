/*
 * Keeps enough of a change to an attribute's value, array, name or presence to play it backwards
 * and forwards. Constructors that keep an old state read it from the attribute itself, so such a
 * record has to be made before its change is applied. Undo and Redo then go through the ordinary
 * setters, and CUndoManager switches recording off around them so that no new records arise. Array
 * records share Record and FindPlace, which treat element handles apart from other values: handles
 * are kept by undo references and can be looked up again, while other values go by their index.
 */
#pragma once
// What undo keeps of each kind of change. An attribute is found again by its element and its name, since both may have
// been made anew in the meantime; when it is gone, or an array has another type, nothing happens.

#include "datamodel/element.h"
#include "datamodel/values.h"

#include <memory>

// Elements that only a recorded value refers to are kept for undo.
template <class T>
using DmRecordedValue = std::conditional_t<std::is_same_v<T, DmElementHandle_t>, CDmUndoRef, VectorElement<T>>;
template <class T> using DmRecordedValues = std::vector<DmRecordedValue<T>>;

class CUndoAttributeElement : public IUndoElement {
public:
    CUndoAttributeElement(const char* desc, const CDmAttribute& attribute)
        : m_pDesc(desc), m_hOwner(attribute.GetOwner()->GetHandle()), m_Name(attribute.GetNameSymbol()) {}
    const char* GetDesc() const override { return m_pDesc; }

protected:
    CDmAttribute* FindAttribute() const {
        const CDmElement* owner = g_pDataModel->GetElementEvenIfHidden(m_hOwner);
        return owner ? owner->GetAttribute(m_Name) : nullptr;
    }
    const char* const m_pDesc;
    const DmElementHandle_t m_hOwner;
    const CUtlSymbolLarge m_Name;
};

template <class T> class CUndoAttributeSetValueElement final : public CUndoAttributeElement {
public:
    // T has to be the attribute's own type: reading an old 2.5 as an integer would lose the half
    // for good.
    CUndoAttributeSetValueElement(const CDmAttribute& attribute, const T& value)
        : CUndoAttributeElement("CUndoAttributeSetValueElement", attribute), m_OldValue(attribute.GetValue<T>()),
          m_NewValue(value) {}
    void Undo() override { Set(m_OldValue); }
    void Redo() override { Set(m_NewValue); }
    std::string GetDescWithValue() const override {
        CUtlBuffer text(CUtlBuffer::TEXT_BUFFER);
        // Handles get no text here; they show as a pair of quotes, like a value whose attribute is
        // gone.
        if constexpr (!std::is_same_v<T, DmElementHandle_t>)
            if (FindAttribute()) WriteDmValue<T>(text, m_NewValue);
        const std::string value = text.Size() ? std::string(text.View()) : "\"\"";
        return CUtlString::CreateFormatted("%s(%s) = %s", m_pDesc, m_Name.String(), value.c_str());
    }

private:
    void Set(const T& value) {
        if (CDmAttribute* attribute = FindAttribute()) attribute->SetValue(value);
    }
    const DmRecordedValue<T> m_OldValue, m_NewValue;
};

template <class T> class CUndoArrayElement : public CUndoAttributeElement {
public:
    using CUndoAttributeElement::CUndoAttributeElement;

protected:
    // Refuses every change when the array is gone.
    CDmArrayRef<T> Array() const { return CDmArrayRef<T>(FindAttribute()); }
    // Turns handles into undo references, which keep the elements while the record lives; other
    // values are copied as they are.
    static DmRecordedValues<T> Record(std::span<const VectorElement<T>> values) {
        return {values.begin(), values.end()};
    }
    // Generated elements come and go without a record, and move the others. -1: it is gone.
    static int FindPlace(const CDmArrayRef<T>& array, int index, const T& value) {
        // Only handles are searched for, since two equal numbers in an array can't be told apart.
        // If an element was recorded at 1 and a generated one now stands in front, place 1 holds
        // another handle and Find gives 2.
        if constexpr (std::is_same_v<T, DmElementHandle_t>)
            if (index >= array.Count() || array[index] != value) return array.Find(value);
        return index;
    }
};

template <class T> class CUndoArrayAttributeSetValueElement final : public CUndoArrayElement<T> {
public:
    CUndoArrayAttributeSetValueElement(const CDmAttribute& attribute, int index, const T& value)
        : CUndoArrayElement<T>("CUndoArrayAttributeSetValueElement", attribute), m_nIndex(index),
          m_OldValue(attribute.GetValue<CUtlVector<T>>()[index]), m_NewValue(value) {}
    void Undo() override { this->Array().Set(m_nIndex, m_OldValue); }
    void Redo() override { this->Array().Set(m_nIndex, m_NewValue); }

private:
    const int m_nIndex;
    const DmRecordedValue<T> m_OldValue, m_NewValue;
};

template <class T> class CUndoArrayAttributeSetMultipleValueElement final : public CUndoArrayElement<T> {
public:
    // Replaces values and keeps the length, so first plus the number of values must not go beyond
    // the end.
    CUndoArrayAttributeSetMultipleValueElement(const CDmAttribute& attribute, int first,
                                               std::span<const VectorElement<T>> values)
        : CUndoArrayElement<T>("CUndoArrayAttributeSetMultipleValueElement", attribute), m_nFirst(first),
          m_OldValues(this->Record(std::span(attribute.GetValue<CUtlVector<T>>()).subspan(first, values.size()))),
          m_NewValues(this->Record(values)) {}
    void Undo() override { Set(m_OldValues); }
    void Redo() override { Set(m_NewValues); }

private:
    void Set(const DmRecordedValues<T>& values) {
        for (size_t i = 0; i < values.size(); ++i) this->Array().Set(m_nFirst + int(i), values[i]);
    }
    const int m_nFirst;
    const DmRecordedValues<T> m_OldValues, m_NewValues;
};

template <class T> class CUndoAttributeArrayInsertBefore final : public CUndoArrayElement<T> {
public:
    // No values are kept: whatever fills the places afterwards needs records of its own, which
    // undo takes back before this one.
    CUndoAttributeArrayInsertBefore(const CDmAttribute& attribute, int index, int count)
        : CUndoArrayElement<T>("CUndoAttributeArrayInsertBefore", attribute), m_nIndex(index), m_nCount(count) {}
    void Undo() override { this->Array().RemoveMultiple(m_nIndex, m_nCount); }
    void Redo() override { this->Array().InsertMultipleBefore(m_nIndex, m_nCount); }

private:
    const int m_nIndex, m_nCount;
};

template <class T> class CUndoAttributeArrayInsertCopyBefore final : public CUndoArrayElement<T> {
public:
    CUndoAttributeArrayInsertCopyBefore(const CDmAttribute& attribute, int index, const T& value)
        : CUndoArrayElement<T>("CUndoAttributeArrayInsertCopyBefore", attribute), m_nIndex(index), m_Value(value) {}
    void Undo() override { this->Array().Remove(this->FindPlace(this->Array(), m_nIndex, m_Value)); }
    // Without the generated elements that stood there, the array may be shorter than the recorded
    // place: 3 becomes 2 when two values are left.
    void Redo() override { this->Array().InsertBefore(std::min(m_nIndex, this->Array().Count()), m_Value); }

private:
    const int m_nIndex;
    const DmRecordedValue<T> m_Value;
};

template <class T> class CUndoAttributeArrayRemoveElement final : public CUndoArrayElement<T> {
public:
    CUndoAttributeArrayRemoveElement(const CDmAttribute& attribute, bool fast, int first, int count)
        : CUndoArrayElement<T>("CUndoAttributeArrayRemoveElement", attribute), m_bFast(fast), m_nFirst(first),
          m_Values(this->Record(std::span(attribute.GetValue<CUtlVector<T>>()).subspan(first, count))) {}
    void Undo() override {
        CDmArrayRef<T> array = this->Array();
        // Fast removal puts the last value into the gap: a b c d without b is a d c. Undo appends
        // d again and writes b to place 1. If the last value was removed, nothing filled the gap,
        // the place equals the count, and the insertion below serves.
        if (m_bFast && m_nFirst < array.Count()) { // the value that filled the gap goes back to the end
            array.AddToTail(array[m_nFirst]);
            array.Set(m_nFirst, m_Values[0]);
            return;
        }
        const std::vector<VectorElement<T>> values(m_Values.begin(), m_Values.end()); // thousands at once
        const int first = std::min(m_nFirst, array.Count());
        // Makes room first and fills it afterwards, so that the values behind it move once and not
        // for each value.
        array.InsertMultipleBefore(first, int(values.size()));
        array.SetMultiple(first, values);
    }
    void Redo() override {
        CDmArrayRef<T> array = this->Array();
        // The first value stands for the block, whose others are taken to follow it. An empty
        // record has none to look for.
        const int first = m_Values.empty() ? m_nFirst : this->FindPlace(array, m_nFirst, m_Values[0]);
        if (m_bFast)
            array.FastRemove(first);
        else
            array.RemoveMultiple(first, int(m_Values.size()));
    }
    std::string GetDescWithValue() const override {
        return CUtlString::CreateFormatted("%s (%s) = remove( pos %i, count %i )",
                                           this->m_pDesc,
                                           this->m_Name.String(),
                                           m_nFirst,
                                           int(m_Values.size()));
    }

private:
    const bool m_bFast;
    const int m_nFirst;
    const DmRecordedValues<T> m_Values;
};

template <class T> class CUndoAttributeArrayCopyAllElement final : public CUndoArrayElement<T> {
public:
    // Keeps both arrays whole, however small the difference, so neither undo nor redo depends on a
    // place.
    CUndoAttributeArrayCopyAllElement(const CDmAttribute& attribute, std::span<const VectorElement<T>> values)
        : CUndoArrayElement<T>("CUndoAttributeArrayCopyAllElement", attribute),
          m_OldValues(this->Record(attribute.GetValue<CUtlVector<T>>())), m_NewValues(this->Record(values)) {}
    void Undo() override { Set(m_OldValues); }
    void Redo() override { Set(m_NewValues); }

private:
    void Set(const DmRecordedValues<T>& values) {
        CDmArrayRef<T> array = this->Array();
        // Elements that only this array refers to are held by the record's undo references while
        // the array is empty.
        array.RemoveAll();
        for (const auto& value : values) array.AddToTail(value);
    }
    const DmRecordedValues<T> m_OldValues, m_NewValues;
};

class CUndoAttributeRenameElement final : public IUndoElement {
public:
    // Stands apart from CUndoAttributeElement because the name to look for differs between undo
    // and redo. The old name is read here, before the attribute is renamed.
    CUndoAttributeRenameElement(const CDmAttribute& attribute, CUtlSymbolLarge newName)
        : m_OldName(attribute.GetNameSymbol()), m_NewName(newName), m_hOwner(attribute.GetOwner()->GetHandle()) {}
    void Undo() override { Rename(m_NewName, m_OldName); }
    void Redo() override { Rename(m_OldName, m_NewName); }
    const char* GetDesc() const override { return "CUndoAttributeRenameElement"; }
    std::string GetDescWithValue() const override {
        return CUtlString::CreateFormatted("%s (%s -> %s)", GetDesc(), m_OldName.String(), m_NewName.String());
    }

private:
    void Rename(CUtlSymbolLarge from, CUtlSymbolLarge to) {
        if (CDmElement* owner = g_pDataModel->GetElementEvenIfHidden(m_hOwner))
            owner->RenameAttribute(from.String(), to.String());
    }
    const CUtlSymbolLarge m_OldName, m_NewName;
    const DmElementHandle_t m_hOwner;
};

// An attribute that was added or removed. While it is out of its element, the record owns it.
class CUndoAttributeAddRemove final : public CUndoAttributeElement {
public:
    // A removed attribute is kept from the start, an added one only once undo takes it out.
    CUndoAttributeAddRemove(CDmAttribute& attribute, bool removed)
        : CUndoAttributeElement("CUndoAttributeAddRemove", attribute), m_bRemoved(removed) {
        // The place is read among the attributes of the element, so the attribute must still be in
        // it.
        if (removed) Keep(attribute);
    }
    ~CUndoAttributeAddRemove() override;
    // For a removed attribute undo makes it present, for an added one absent; redo is the reverse
    // in both cases.
    void Undo() override { SetAttributePresent(m_bRemoved); }
    void Redo() override { SetAttributePresent(!m_bRemoved); }
    std::string GetDescWithValue() const override {
        return CUtlString::CreateFormatted("%s(%s)", GetDesc(), m_Name.String());
    }

private:
    void SetAttributePresent(bool present);
    // The value stays in the attribute. Nobody else may hold what it refers to meanwhile.
    void Keep(CDmAttribute& attribute) {
        m_pAttribute = &attribute;
        m_nPlace = GetPlace(attribute);
        // The elements that the attribute refers to could otherwise go while it is out of its
        // element, and it would come back with handles to nothing.
        const std::span<const DmElementHandle_t> references = attribute.GetReferences();
        m_KeptReferences = {references.begin(), references.end()};
    }

    static int GetPlace(const CDmAttribute& attribute); // among those of its element
    static void MoveToPlace(CDmAttribute& newest, int place);

    const bool m_bRemoved;
    int m_nPlace = 0;                     // to which the attribute comes back
    CDmAttribute* m_pAttribute = nullptr; // null while the element has it
    DmRecordedValues<DmElementHandle_t> m_KeptReferences;
};
