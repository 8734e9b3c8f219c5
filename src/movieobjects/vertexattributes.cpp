/*
 * Turns a list of mesh fields into a layout of attributes that lie one after another in a vertex.
 * Each field is described on its own, from its name, the type of its array and, for skinning data,
 * the joint count of the mesh. GenerateAttributesFromInfo then gives it an offset, counted in
 * components and not in bytes.
 */
#include "morv0/logging.h"
#include "movieobjects/meshconversion.h"

#include <algorithm>

// A result of 0 means that the type has no place in a vertex; such an attribute adds nothing to
// the layout's size.
static int GetComponentCount(DmAttributeType_t arrayType) {
    using enum DmAttributeType_t;
    switch (arrayType) {
    case IntArray:
    case FloatArray:
    case TimeArray: return 1;
    case Vector2Array: return 2;
    case Vector3Array:
    case QAngleArray: return 3;
    case ColorArray:
    case Vector4Array:
    case QuaternionArray: return 4;
    case MatrixArray: return 16;
    case BoolArray:
    case StringArray:
    case BinaryArray:
    case UInt64Array:
    case UInt8Array: Warning("Unsupported attribute type found!\n"); return 0;
    default: return 0;
    }
}

// Beyond this, small numbers are too coarse for texture coordinates.
static bool HasLargeTexcoords(CDmAttribute* data) {
    return std::ranges::any_of(CDmArrayRef<Vector2D>(data),
                               [](const Vector2D& uv) { return std::abs(uv.x) > 16 || std::abs(uv.y) > 16; });
}

static VertexAttributeInfo_t DescribeField(const VertexFieldInfo_t& source, bool forceHighPrecision) {
    const CDmeVertexDataBase& vertices = *source.vertexData;
    CDmAttribute* data = vertices.GetFieldData(source.field);
    const CDmeVertexDataBase::Semantic name = vertices.GetFieldSemantic(source.field);
    VertexAttributeInfo_t info{.semanticName = name.name.substr(0, 99),
                               .vertexDataName = source.includeName ? vertices.GetName() : "",
                               .semanticIndex = name.index,
                               .includeName = source.includeName,
                               .attributeType = data ? data->GetType() : DmAttributeType_t::Unknown};
    // A field without data still gets an entry, so the attributes stay in step with the fields
    // that were passed in.
    if (!data) return info;
    if (source.field == vertices.FindField(DmeVertexField::BlendWeights) ||
        source.field == vertices.FindField(DmeVertexField::BlendIndices)) {
        // The array type would say 1 here, but skinning arrays hold a run of m_nJointCount values
        // for each position. With 100 positions and 4 joints, 400 values are expected; another
        // number brings a warning and the count stays 4.
        const int jointCount = vertices.HasSkinningData() ? vertices.m_nJointCount.Get() : 0;
        const int vertexCount = vertices.GetPositions().Count();
        info.componentCount = jointCount;
        if (data->GetElementCount() != int64_t(vertexCount) * jointCount)
            Warning("Please make sure you deleted history on the mesh before exporting.\nThe mesh apparently has %d "
                    "vertices, but %d blendWeights in field %s, while having %d weights per vertex\n",
                    vertexCount,
                    data->GetElementCount(),
                    vertices.GetFieldName(source.field),
                    jointCount);
    } else {
        info.componentCount = GetComponentCount(data->GetType());
    }
    // Only texture coordinates can ask for high precision. When it is forced, the values are not
    // scanned.
    info.highPrecision = K_stricmp_fast(name.name, "texcoord") == 0 && (forceHighPrecision || HasLargeTexcoords(data));
    return info;
}

VertexAttributeLayout_t GenerateAttributesFromInfo(std::span<const VertexFieldInfo_t> fields,
                                                   const CDmElement* options) {
    const bool forceHighPrecision = options && options->GetValue<bool>("forceHighPrecisionTexcoords");
    VertexAttributeLayout_t layout;
    for (const VertexFieldInfo_t& field : fields) {
        layout.attributes.push_back(DescribeField(field, forceHighPrecision));
        // The offset is the sum of the counts before this field: counts of 3, 3 and 2 give the
        // offsets 0, 3 and 6 and a total of 8.
        layout.attributes.back().componentOffset = layout.componentCount;
        layout.componentCount += layout.attributes.back().componentCount;
    }
    return layout;
}
