#pragma once
// A grid of elements with up to 32 attributes, each in an array of its own, so that four neighbours can be worked on at
// once. An image keeps its colour channels in one.
//
//     CSOAContainer image;
//     image.SetAttributeType(0, EAttributeDataType::Float);
//     image.SetAttributeType(1, EAttributeDataType::Float, false); // one value for all elements
//     image.AllocateData(width, height, 1);
//     float* row = image.RowPointer<float>(0, y);
//
// Rows are padded to a multiple of four elements and begin on 16-byte boundaries.

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

class CCallQueue;

// Of the numbered types only the sizes are known here: 12, 4, 8 and 8 bytes.
enum class EAttributeDataType : int32_t { Undefined = -1, Float = 0, Type1 = 1, Type2 = 2, Type3 = 3, Type4 = 4 };

class CSOAContainer {
public:
    static constexpr int MAX_ATTRIBUTES = 32;

    // An attribute is separate, or constant with one value for all elements. Once it is separate and allocated it keeps
    // its type.
    void SetAttributeType(int attribute, EAttributeDataType type, bool separate = true);
    EAttributeDataType GetAttributeType(int attribute) const { return m_Attributes[attribute].type; }
    bool IsSeparate(int attribute) const { return m_nSeparateMask >> attribute & 1; }
    uint32_t GetSeparateMask() const { return m_nSeparateMask; }
    int FirstSeparateAttribute() const; // or -1

    void AllocateData(int columns, int rows, int slices);
    void FreeData(); // keeps the types and sizes
    void Purge();    // as newly made

    int GetColumns() const { return m_nColumns; }
    int GetRows() const { return m_nRows; }
    int GetSlices() const { return m_nSlices; }
    int GetPaddedColumns() const { return (m_nColumns + 3) & ~3; }
    int GetQuadsPerRow() const { return GetPaddedColumns() / 4; }
    // Whether a slice is large enough for work on it to be spread over the thread pool.
    bool IsThreaded() const { return m_nColumns * int64_t(m_nRows) > 256; }
    size_t SeparateMemorySize() const { return MemorySize(true); }
    size_t ConstantMemorySize() const { return MemorySize(false); }

    // The elements of a row. Those of a constant attribute are all the same four copies of its value.
    template <class T> T* RowPointer(int attribute, int row, int slice = 0) {
        return reinterpret_cast<T*>(m_Attributes[attribute].data.data()) + RowOffset(attribute, row, slice);
    }
    template <class T> const T* RowPointer(int attribute, int row, int slice = 0) const {
        return const_cast<CSOAContainer*>(this)->RowPointer<T>(attribute, row, slice);
    }
    float GetFloat(int attribute, int column, int row, int slice = 0) const {
        return RowPointer<float>(attribute, row, slice)[IsSeparate(attribute) ? column : 0];
    }

    // --- Float attributes ---

    void FillAttr(int attribute, float value);
    // Halves an attribute of a container with twice the size: each element is the mean of 2 x 2 elements, or 2 x 2 x 2
    // where the source has several slices. With a queue, large work is only added to it, for the caller to run.
    void QuarterSizeAttrWithBoxFilter(const CSOAContainer& source, int sourceAttribute, int attribute,
                                      CCallQueue* queue = nullptr);
    // In the first slice. The centre of the first element is (0.5, 0.5); beyond the border comes the nearest element,
    // or without `clamp` the opposite side.
    float SampleFloatAttrBilinear(float x, float y, int attribute, bool clamp) const;

    // --- Copies, between attributes of the same size and type ---

    void CopyAttrFrom(const CSOAContainer& source, int attribute, int sourceAttribute = -1); // -1: the same one
    void CopyAttrToAttr(int sourceAttribute, int attribute);

private:
    struct alignas(16) Quad {
        std::byte bytes[16] = {};
    };
    struct Attribute {
        EAttributeDataType type = EAttributeDataType::Undefined;
        std::vector<Quad> data;
    };

    void Allocate(int attribute);
    size_t MemorySize(bool separate) const;
    size_t RowOffset(int attribute, int row, int slice) const {
        return IsSeparate(attribute) ? (size_t(slice) * m_nRows + row) * GetPaddedColumns() : 0;
    }

    int m_nColumns = 0, m_nRows = 0, m_nSlices = 0;
    bool m_bAllocated = false;
    uint32_t m_nSeparateMask = 0;
    std::array<Attribute, MAX_ATTRIBUTES> m_Attributes;
};
