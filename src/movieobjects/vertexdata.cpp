/*
 * Finds, makes and measures the fields of a mesh state, whose arrays are attributes looked up by
 * name. m_VertexFormat gives each field its number, but a listed name counts as a field only once
 * GetFieldData accepts its arrays, and the searches and vertex counts rest on that test. The
 * number of vertices comes from the index arrays, with m_nAddedVertices standing in while there
 * are none. Skinning data has no indices, so it is treated apart throughout.
 */
#include "movieobjects/vertexdata.h"

#include "morv0/logging.h"
#include "morv0/parse.h"
#include "movieobjects/elementlinks.h"

#include <algorithm>

ELEMENT_CLASS(CDmeVertexDataBase, CDmElement)
ELEMENT_CLASS(CDmeVertexData, CDmeVertexDataBase)
ELEMENT_CLASS(CDmeVertexDeltaData, CDmeVertexDataBase)

using enum DmAttributeType_t;

struct StandardField_t {
    const char* name;
    DmAttributeType_t type;
    const char* oldName = nullptr; // of files that were made before fields had numbers
};
// DmeVertexField is the index into this table, so both must keep the same order: Texcoord1 is 4
// and picks "texcoord$1".
static constexpr StandardField_t kStandardFields[] = {{"position$0", Vector3Array},
                                                      {"normal$0", Vector3Array},
                                                      {"tangent$0", Vector4Array},
                                                      {"texcoord$0", Vector2Array},
                                                      {"texcoord$1", Vector2Array},
                                                      {"color$0", ColorArray},
                                                      {"blendweights$0", FloatArray},
                                                      {"blendindices$0", IntArray},
                                                      {"balance$0", FloatArray, "balance"},
                                                      {"speed$0", FloatArray, "speed"},
                                                      {"wrinkle$0", FloatArray},
                                                      {"weight$0", FloatArray},
                                                      {"cloth_enable$0", FloatArray, "cloth_enable"}};

static bool IsSkinningField(TextView name) {
    return K_stricmp_fast(name, "blendweights$0") == 0 || K_stricmp_fast(name, "blendindices$0") == 0;
}

static std::string IndicesName(TextView field) { return std::string(field) + "Indices"; }

// --- Fields ---------------------------------------------------------------------------------------------

int CDmeVertexDataBase::FindField(TextView name) const {
    for (int field = 0; field < m_VertexFormat.Count(); ++field)
        if (K_stricmp_fast(m_VertexFormat[field].String(), name) == 0 && GetFieldData(field)) return field;
    return -1;
}

int CDmeVertexDataBase::FindField(DmeVertexField standard) const {
    const StandardField_t& wanted = kStandardFields[int(standard)];
    // The numbered name goes first. The old one is tried when that is missing or has another type,
    // so Balance can be found as "balance$0" or as "balance".
    for (const char* name : {wanted.name, wanted.oldName}) {
        const int field = name ? FindField(name) : -1;
        if (field >= 0 && GetFieldData(field)->GetType() == wanted.type) return field;
    }
    return -1;
}

int CDmeVertexDataBase::CreateField(TextView name, DmAttributeType_t arrayType) {
    // An existing field is returned whatever its type; arrayType matters only when the values are
    // still to be made.
    if (const int found = FindField(name); found >= 0 && !IsSkinningField(name)) return found;
    const CDmAttribute *data = GetAttribute(name), *indices = GetAttribute(IndicesName(name));
    // All refusals come before the first change, so a failed call leaves the element as it was.
    if (IsSkinningField(name) || !IsArrayType(data ? data->GetType() : arrayType) ||
        (indices && indices->GetType() != IntArray))
        return -1;
    // Must be counted before the new field exists. Its empty index array would otherwise be the
    // shortest and bring the count to 0. Delta data starts with no indices because its fields list
    // their own vertices.
    const int vertexCount = IsVertexDeltaData() ? 0 : GetVertexCount();
    if (!data) CreateAttribute(name, arrayType);
    if (!indices) CreateAttribute(IndicesName(name), IntArray);
    const CUtlSymbolLarge symbol = g_pDataModel->GetSymbol(name);
    // The name may be listed already without its arrays; it then keeps its place.
    if (m_VertexFormat.Find(symbol) < 0) m_VertexFormat.AddToTail(symbol);
    const int field = FindField(name);
    GetFieldIndices(field).EnsureCount(vertexCount);
    return field;
}

int CDmeVertexDataBase::CreateField(DmeVertexField field) {
    return CreateField(kStandardFields[int(field)].name, kStandardFields[int(field)].type);
}

const char* CDmeVertexDataBase::GetFieldName(int field) const {
    return m_VertexFormat.Get().IsValidIndex(field) ? m_VertexFormat[field].String() : nullptr;
}

CDmeVertexDataBase::Semantic CDmeVertexDataBase::GetFieldSemantic(int field) const {
    const std::string_view name = TextView(GetFieldName(field));
    const size_t dollar = name.find('$');
    // A name without a number, such as "balance", has index 0.
    if (dollar == name.npos) return {std::string(name)};
    const std::string_view number = name.substr(dollar + 1);
    if (number.empty()) Warning("Malformed fieldName in mesh: %s\n", GetFieldName(field));
    return {std::string(name.substr(0, dollar)), K_atoi(number)};
}

CDmAttribute* CDmeVertexDataBase::GetFieldData(int field) const {
    if (!m_VertexFormat.Get().IsValidIndex(field)) return nullptr;
    CDmAttribute* data = GetAttribute(m_VertexFormat[field]);
    if (!data || !IsArrayType(data->GetType())) return nullptr;
    // GetFieldIndices goes by the name alone. If it called this method in turn, the two would
    // never return.
    return IsSkinningField(GetFieldName(field)) || GetFieldIndices(field).IsValid() ? data : nullptr;
}

CDmArrayRef<int32_t> CDmeVertexDataBase::GetFieldIndices(int field) const {
    const char* name = GetFieldName(field);
    return CDmArrayRef<int32_t>(name && !IsSkinningField(name) ? GetAttribute(IndicesName(name)) : nullptr);
}

const CUtlVector<Vector>& CDmeVertexDataBase::GetPositions() const {
    return CDmArrayRef<Vector>(GetFieldData(FindField(DmeVertexField::Position))).Get();
}

void CDmeVertexDataBase::ClearField(int field) {
    // Clearing a field that has indices brings GetVertexCount to 0 for anything but delta data,
    // until indices are set again.
    CDmGenericArrayRef(GetFieldData(field)).RemoveAll();
    GetFieldIndices(field).RemoveAll();
}

// --- Vertices -------------------------------------------------------------------------------------------

int CDmeVertexDataBase::GetVertexCount() const {
    int count = -1;
    for (int field = 0; field < m_VertexFormat.Count() && !IsVertexDeltaData(); ++field) {
        const CDmArrayRef<int32_t> indices = GetFieldIndices(field);
        // The shortest index array decides, so that each vertex counted has an index in every such
        // field: 24 and 20 give 20.
        if (indices.IsValid() && GetFieldData(field) && (count < 0 || indices.Count() < count)) count = indices.Count();
    }
    return count < 0 ? m_nAddedVertices : count;
}

int CDmeVertexDataBase::AddVertices(int count) {
    const int first = GetVertexCount();
    // Holds the new total, not just the added ones. With 8 vertices, adding 4 returns 8 and stores
    // 12. With no fields yet, the total is kept for CreateField, which gives a later field that
    // many indices. Skinning values are not extended here.
    m_nAddedVertices = first + count;
    for (int field = 0; field < m_VertexFormat.Count(); ++field)
        if (GetFieldData(field)) GetFieldIndices(field).EnsureCount(m_nAddedVertices);
    return first;
}

bool CDmeVertexDataBase::HasSkinningData() const {
    const auto hasValues = [&](DmeVertexField field) {
        const CDmAttribute* data = GetFieldData(FindField(field));
        return data && data->GetElementCount() > 0;
    };
    // A joint count alone is not enough: both arrays must exist with the expected types and hold
    // values.
    return m_nJointCount != 0 && hasValues(DmeVertexField::BlendWeights) && hasValues(DmeVertexField::BlendIndices);
}
