/*
 * Changes the arrays that attributes hold. A change checks its indices and, for references, the
 * type of the element, then opens a DmChange that can refuse it, adds an undo record when changes
 * are recorded, and makes the edit inside `Replace`. The record comes before the edit, while the
 * array still has its old contents. The untyped reference at the end finds the type of its
 * attribute and passes the call on to the typed one.
 */
#include "datamodel/array.h"

#include "datamodel/change.h"
#include "datamodel/undorecords.h"
#include "datamodel/values.h"

#include <algorithm>

// Both pointers are set or both are null, so the other methods test just one. The array pointer
// leads straight into the attribute's storage, so a reference must not be used after that storage
// is replaced, as `ChangeType` does.
template <class T> void CDmArrayRef<T>::Init(CDmAttribute* attribute) {
    m_pAttribute = attribute && attribute->GetType() == DmValueType<CUtlVector<T>>::type ? attribute : nullptr;
    m_pArray = m_pAttribute ? static_cast<Array*>(m_pAttribute->GetStorage()) : nullptr;
}

template <class T> void CDmArrayRef<T>::Init(CDmElement* element, TextView name, bool addMissing) {
    CDmAttribute* attribute = element && !name.empty() ? element->GetAttribute(name) : nullptr;
    if (!attribute && addMissing && element && !name.empty())
        attribute = element->CreateAttribute(name, DmValueType<CUtlVector<T>>::type);
    Init(attribute);
}

template <class T> const CUtlVector<T>& CDmArrayRef<T>::Empty() {
    static const CUtlVector<T> none;
    return none;
}

// --- Inserting ------------------------------------------------------------------------------------------

template <class T> static bool Accepts(const CDmAttribute& attribute, const T& value) {
    if constexpr (std::is_same_v<T, DmElementHandle_t>)
        return AcceptsElement(attribute.GetElementTypeSymbol(), value);
    else
        return true;
}

template <class T> int CDmArrayRef<T>::InsertBefore(int index, const T& value) {
    if (!m_pAttribute || index < 0 || index > Count() || !Accepts(*m_pAttribute, value)) return -1;
    const T copy = value; // which may be in this array
    DmChange change(*m_pAttribute, DMNOTIFY_ARRAY_COUNT);
    if (!change) return -1;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoAttributeArrayInsertCopyBefore<T>>(*m_pAttribute, index, copy));
    // The two counts say how many values leave and how many arrive at the index; -1 stands for the
    // side that has none.
    change.Replace<T>(*m_pArray, index, -1, 1, [&] { m_pArray->insert(m_pArray->begin() + index, copy); });
    return index;
}

template <class T> int CDmArrayRef<T>::InsertMultipleBefore(int index, int count) {
    if (!m_pAttribute || index < 0 || index > Count() || count < 0) return -1;
    DmChange change(*m_pAttribute, DMNOTIFY_ARRAY_COUNT);
    if (!change) return -1;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(std::make_unique<CUndoAttributeArrayInsertBefore<T>>(*m_pAttribute, index, count));
    change.Replace<T>(*m_pArray, index, -1, count, [&] {
        m_pArray->insert(m_pArray->begin() + index, count, DmValueType<T>::Default());
    });
    return index;
}

template <class T> void CDmArrayRef<T>::SetCount(int count) {
    if (count < 0) return;
    // From 3 values to 5, this inserts 2 defaults at index 3; from 5 to 3, it removes 2 from index
    // 3.
    if (const int more = count - Count(); more > 0)
        InsertMultipleBefore(Count(), more);
    else if (more < 0)
        RemoveMultiple(count, -more);
}

// --- Setting --------------------------------------------------------------------------------------------

template <class T> void CDmArrayRef<T>::Set(int index, const T& value) {
    if (!m_pAttribute || !m_pArray->IsValidIndex(index) || (*m_pArray)[index] == value) return;
    if (!Accepts(*m_pAttribute, value)) return;
    const T copy = value;
    DmChange change(*m_pAttribute, DMNOTIFY_VALUE);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoArrayAttributeSetValueElement<T>>(*m_pAttribute, index, copy));
    change.Replace<T>(*m_pArray, index, 1, 1, [&] { (*m_pArray)[index] = copy; });
}

template <class T> void CDmArrayRef<T>::SetMultiple(int index, std::span<const Value> values) {
    // With 5 values and index 3, at most 2 fit. An index of 7 gives -2, which is raised to 0
    // because as a size_t it would be huge and let everything through.
    if (!m_pAttribute || values.empty() || index < 0 || values.size() > size_t(std::max(Count() - index, 0))) return;
    const auto old = m_pArray->begin() + index;
    if (std::equal(values.begin(), values.end(), old)) return;
    std::vector<Value> copy(values.begin(), values.end());
    // A refused reference keeps the old value in its place, so that the rest still land at their
    // own indices.
    for (size_t i = 0; i < copy.size(); ++i)
        if (!Accepts<T>(*m_pAttribute, copy[i])) copy[i] = old[i];
    DmChange change(*m_pAttribute, DMNOTIFY_VALUE);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoArrayAttributeSetMultipleValueElement<T>>(*m_pAttribute, index, copy));
    const int count = int(copy.size());
    change.Replace<T>(*m_pArray, index, count, count, [&] { std::ranges::copy(copy, m_pArray->begin() + index); });
}

template <class T> void CDmArrayRef<T>::Swap(int i, int j) {
    if (!m_pAttribute || !m_pArray->IsValidIndex(i) || !m_pArray->IsValidIndex(j)) return;
    const T first = (*m_pArray)[i], second = (*m_pArray)[j];
    if (first == second) return;
    DmChange change(*m_pAttribute, DMNOTIFY_VALUE);
    if (!change) return;
    if (change.IsRecorded()) {
        using Record = CUndoArrayAttributeSetValueElement<T>;
        // One record for each position: swapping 0 and 2 in 5, 7, 9 records 9 at index 0 and 5 at
        // index 2.
        g_pDataModel->AddUndoElement(std::make_unique<Record>(*m_pAttribute, i, second));
        g_pDataModel->AddUndoElement(std::make_unique<Record>(*m_pAttribute, j, first));
    }
    change.Replace<T>(*m_pArray, i, 1, 1, [&] { (*m_pArray)[i] = second; });
    change.Replace<T>(*m_pArray, j, 1, 1, [&] { (*m_pArray)[j] = first; });
}

// --- Removing -------------------------------------------------------------------------------------------

template <class T> void CDmArrayRef<T>::RemoveMultiple(int index, int count) {
    // Subtracting the index instead of adding it to the count keeps large numbers from
    // overflowing. With 5 values and index 3, a count of 2 passes and 3 is refused.
    if (!m_pAttribute || index < 0 || count < 0 || count > Count() - index) return;
    DmChange change(*m_pAttribute, DMNOTIFY_ARRAY_COUNT);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoAttributeArrayRemoveElement<T>>(*m_pAttribute, false, index, count));
    change.Replace<T>(*m_pArray, index, count, -1, [&] { m_pArray->RemoveMultiple(index, count); });
}

template <class T> void CDmArrayRef<T>::FastRemove(int index) {
    if (!m_pAttribute || !m_pArray->IsValidIndex(index)) return;
    DmChange change(*m_pAttribute, DMNOTIFY_ARRAY_COUNT);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoAttributeArrayRemoveElement<T>>(*m_pAttribute, true, index, 1));
    // The order isn't kept: removing index 1 from 1, 2, 3, 4 leaves 1, 4, 3. The true in the
    // record above marks this way of removing, where `RemoveMultiple` passes false.
    change.Replace<T>(*m_pArray, index, 1, -1, [&] { m_pArray->FastRemove(index); });
}

template <class T> void CDmArrayRef<T>::RemoveAll() {
    if (!m_pAttribute) return;
    DmChange change(*m_pAttribute, DMNOTIFY_ARRAY_COUNT);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoAttributeArrayCopyAllElement<T>>(*m_pAttribute, std::span<const Value>()));
    change.Replace<T>(*m_pArray, 0, Count(), -1, [&] { m_pArray->clear(); });
}

template <class T> void CDmArrayRef<T>::Purge() {
    RemoveAll();
    // The removal can be refused, and then the values are still here and their memory must stay.
    if (m_pArray && m_pArray->empty()) m_pArray->Purge();
}

// --- Whole arrays ---------------------------------------------------------------------------------------

template <class T> void CDmArrayRef<T>::CopyArray(std::span<const Value> values) {
    if (!m_pAttribute) return;
    // The array's own memory only says how many values stay.
    if (values.data() == m_pArray->data()) return SetCount(int(values.size()));
    // Refused references are left out and later values move up, unlike in `SetMultiple`. The
    // filter is here because `SwapArray` takes its vector as it is. After the swap the old values
    // are in `copy` and go with it.
    CUtlVector<T> copy;
    copy.reserve(values.size());
    std::ranges::copy_if(
        values, std::back_inserter(copy), [&](const Value& value) { return Accepts<T>(*m_pAttribute, value); });
    SwapArray(copy);
}

template <class T> void CDmArrayRef<T>::SwapArray(CUtlVector<T>& other) {
    if (!m_pAttribute) return;
    DmChange change(*m_pAttribute, DMNOTIFY_ARRAY_COUNT);
    if (!change) return;
    if (change.IsRecorded())
        g_pDataModel->AddUndoElement(std::make_unique<CUndoAttributeArrayCopyAllElement<T>>(*m_pAttribute, other));
    // Naming the vector type swaps just that part of the storage, so the element type kept beside
    // an array of references stays with the attribute.
    change.Replace<T>(*m_pArray, 0, Count(), other.Count(), [&] { std::swap<CUtlVector<T>>(*m_pArray, other); });
}

#define ARRAY(T, ...) template class CDmArrayRef<T>;
// The methods are defined here and not in the header, so each value type needs its instantiation
// from this list.
DM_VALUE_TYPES(ARRAY)

// --- Arrays of any type ---------------------------------------------------------------------------------

template <class Use> static void WithArray(CDmAttribute* attribute, Use&& use) {
    if (!attribute) return;
    WithDmType(attribute->GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>) use(CDmArrayRef<typename DmArrayValue<T>::Type>(attribute));
    });
}

// The address leads into the array itself and is good until a change moves or removes its values.
const void* CDmGenericArrayRef::GetElementAddress(int index) const {
    const void* address = nullptr;
    WithArray(m_pAttribute, [&](const auto& array) {
        if (array.Get().IsValidIndex(index)) address = &array[index];
    });
    return address;
}

void CDmGenericArrayRef::SetMultiple(int index, int count, DmAttributeType_t valueType, const void* values) {
    // The types have to match exactly, as the pointer is cast without conversion. A negative count
    // must stop here because it becomes a size_t further on.
    if (!m_pAttribute || ArrayTypeOf(valueType) != m_pAttribute->GetType() || count < 0) return;
    WithArray(m_pAttribute, [&]<class T>(CDmArrayRef<T> array) {
        const auto* typed = static_cast<const VectorElement<T>*>(values);
        // One value has its own undo record.
        if (count == 1)
            array.Set(index, *typed);
        else
            array.SetMultiple(index, count, typed);
    });
}

void CDmGenericArrayRef::SetCount(int count) {
    WithArray(m_pAttribute, [&](auto array) { array.SetCount(count); });
}
void CDmGenericArrayRef::RemoveAll() {
    WithArray(m_pAttribute, [](auto array) { array.RemoveAll(); });
}
