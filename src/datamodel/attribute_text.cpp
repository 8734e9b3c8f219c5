// Attributes to and from texts and bytes.

#include "datamodel/change.h"
#include "datamodel/values.h"

bool CDmAttribute::Serialize(CUtlBuffer& buffer) const {
    WithDmType(GetType(), [&]<class T>(std::type_identity<T>) { WriteDmValue<T>(buffer, GetValue<T>()); });
    return buffer.IsValid();
}

bool CDmAttribute::SerializeElement(int index, CUtlBuffer& buffer) const {
    // For a type that is no array GetElementCount is 0, so no index passes and the lambda needs no
    // branch for it.
    if (index < 0 || index >= GetElementCount()) return false;
    WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>) WriteDmValue<typename DmArrayValue<T>::Type>(buffer, GetValue<T>()[index]);
    });
    return buffer.IsValid();
}

bool CDmAttribute::Unserialize(CUtlBuffer& buffer) {
    return WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>) {
            // An array asks before it reads, so a refused change leaves the buffer where it was. A
            // single value leaves the asking to SetValue.
            if (!PrepareForChange()) return false;
            // Read into a local first: an array that breaks off halfway never reaches the
            // attribute.
            T values;
            if (!ReadDmValue(buffer, values)) return false;
            CDmArrayRef<typename DmArrayValue<T>::Type> array(this);
            if constexpr (std::is_same_v<T, CUtlVector<DmElementHandle_t>>)
                array.CopyArray(values);
            else
                array.SwapArray(values);
        } else {
            T value = DmValueType<T>::Default();
            if (!ReadDmValue(buffer, value)) return false;
            SetValue(value);
        }
        return true;
    });
}

bool CDmAttribute::UnserializeElement(CUtlBuffer& buffer) {
    return WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>) {
            using Value = typename DmArrayValue<T>::Type;
            Value value = DmValueType<Value>::Default();
            // A value that can't be read isn't appended, and a negative index from AddToTail
            // counts as a failure too.
            return ReadDmValue(buffer, value) && CDmArrayRef<Value>(this).AddToTail(value) >= 0;
        } else
            return false;
    });
}

bool CDmAttribute::UnserializeElementAt(int index, CUtlBuffer& buffer) {
    if (index < 0 || index >= GetElementCount()) return false;
    return WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T>) {
            using Value = typename DmArrayValue<T>::Type;
            Value value = DmValueType<Value>::Default();
            if (!PrepareForChange() || !ReadDmValue(buffer, value)) return false;
            CDmArrayRef<Value>(this).Set(index, value);
            return true;
        } else
            return false;
    });
}

bool CDmAttribute::MatchesSerializedValue(CUtlBuffer& buffer) const {
    return WithDmType(GetType(), [&]<class T>(std::type_identity<T>) {
        T value{};
        if (!ReadDmValue(buffer, value)) return false;
        // Strings match in any case, as "Idle" and "idle" do; the other types go by their own ==.
        if constexpr (std::is_same_v<T, CUtlSymbolLarge>)
            return K_stricmp_fast(value.String(), GetValue<T>().String()) == 0;
        else
            return value == GetValue<T>();
    });
}

bool CDmAttribute::SkipSerializedValue(CUtlBuffer& buffer, DmAttributeType_t type) {
    // Checked before WithDmType, as anything else has no value that could be read.
    if (!IsValueType(type) && !IsArrayType(type)) return false;
    return WithDmType(type, [&]<class T>(std::type_identity<T>) {
        // The value is read in full and dropped, which leaves the buffer at whatever follows it.
        T value{};
        return ReadDmValue(buffer, value);
    });
}

bool CDmAttribute::IsMultiLineText() const {
    return WithDmType(GetType(), []<class T>(std::type_identity<T>) { return kIsMultiLineText<T>; });
}

std::string CDmAttribute::GetValueAsString() const {
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    Serialize(buffer);
    return std::string(buffer.View());
}

void CDmAttribute::SetValueFromString(TextView text) {
    // A string takes the text as it stands, without the syntax of a text document, and an empty
    // one too. For the other types an empty text means the default.
    if (GetType() == DmAttributeType_t::String) return SetValue(g_pDataModel->GetSymbol(text));
    CUtlBuffer buffer = CUtlBuffer::Reading(text, CUtlBuffer::TEXT_BUFFER);
    if (text.empty() || !Unserialize(buffer)) ResetToDefault();
}

// Tells the element of an array's values in a single call, with the first and the last index: 3
// values give 0 and 2. An empty array, or a value that is no array, skips that call, but the
// change of structure is reported in either case.
void CDmAttribute::FinishUnserialize() {
    if (const int count = GetElementCount(); count > 0 && IsFlagSet(DMATTRIBUTE_NOTIFY) && m_pOwner->m_bCallbacks)
        m_pOwner->OnAttributeArrayElementAdded(this, 0, count - 1);
    DmChange::Report(*this, DMNOTIFY_STRUCTURE);
}
