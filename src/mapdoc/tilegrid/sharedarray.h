#pragma once
// An array whose copies share the parts that neither has changed since, as undo keeps many copies of a large painting.

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

template <class T> class CSharedArray {
public:
    size_t size() const { return m_nCount; }
    void assign(size_t count, const T& value) {
        m_nCount = count;
        m_Parts.assign((count + kPart - 1) / kPart, std::make_shared<Part>(kPart, value));
    }

    const T& operator[](size_t i) const { return (*m_Parts[i / kPart])[i % kPart]; }
    T& operator[](size_t i) { // to write there: the part becomes its own
        std::shared_ptr<Part>& part = m_Parts[i / kPart];
        if (part.use_count() > 1) part = std::make_shared<Part>(*part);
        return (*part)[i % kPart];
    }

    // Calls `found` with the index of each element that isn't the same. Both must have the same size.
    template <class Found> void ForEachDifference(const CSharedArray& other, const Found& found) const {
        for (size_t part = 0; part < m_Parts.size(); ++part)
            for (size_t i = part * kPart; i < std::min((part + 1) * kPart, m_nCount); ++i) {
                if (m_Parts[part] == other.m_Parts[part]) break;
                if ((*this)[i] != other[i]) found(i);
            }
    }
    bool operator==(const CSharedArray& other) const {
        bool isSame = m_nCount == other.m_nCount;
        if (isSame) ForEachDifference(other, [&](size_t) { isSame = false; });
        return isSame;
    }

private:
    static constexpr size_t kPart = 1024;
    using Part = std::vector<T>;

    template <class Array> struct Iterator {
        Array* array;
        size_t i;
        auto& operator*() const { return (*array)[i]; }
        Iterator& operator++() { return ++i, *this; }
        bool operator!=(const Iterator& other) const { return i != other.i; }
    };

    std::vector<std::shared_ptr<Part>> m_Parts;
    size_t m_nCount = 0;

public:
    auto begin() const { return Iterator<const CSharedArray>{this, 0}; }
    auto end() const { return Iterator<const CSharedArray>{this, m_nCount}; }
    auto begin() { return Iterator<CSharedArray>{this, 0}; }
    auto end() { return Iterator<CSharedArray>{this, m_nCount}; }
};
