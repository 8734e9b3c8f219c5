#pragma once
// The growable array of the whole code base: a std::vector with 32-bit counts and an index API.
//
// Everything of std::vector works on it too (ranges, spans, algorithms). Arrays of bool hold one byte an
// element, so that they have addresses and can be viewed as a span like any other.

#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

struct ByteBool {
    bool value = false;
    constexpr ByteBool() = default;
    constexpr ByteBool(bool b) : value(b) {}
    constexpr operator bool&() { return value; }
    constexpr operator const bool&() const { return value; }
};

template <class T> using VectorElement = std::conditional_t<std::is_same_v<T, bool>, ByteBool, T>;

template <class T> class CUtlVector : public std::vector<VectorElement<T>> {
    using Base = std::vector<VectorElement<T>>;

public:
    using Base::Base;
    CUtlVector() = default;
    CUtlVector(Base other) : Base(std::move(other)) {}

    int Count() const { return int(this->size()); }
    bool IsEmpty() const { return this->empty(); }
    bool IsValidIndex(int index) const { return index >= 0 && index < Count(); }

    // Each returns the index of the (first) new element; the ones without a value add a default element.
    int AddToTail() { return this->emplace_back(), Count() - 1; }
    int AddToTail(VectorElement<T> value) { return this->push_back(std::move(value)), Count() - 1; }
    int AddMultipleToTail(int count) { return this->resize(this->size() + count), Count() - count; }
    int InsertBefore(int index, VectorElement<T> value) {
        return int(this->insert(this->begin() + index, std::move(value)) - this->begin());
    }

    // The index of the first equal element, or -1.
    template <class V> int Find(const V& value) const {
        for (int i = 0; i < Count(); ++i)
            if ((*this)[i] == value) return i;
        return -1;
    }
    template <class V> bool HasElement(const V& value) const { return Find(value) >= 0; }

    // Keeps the order of the others.
    void Remove(int index) { this->erase(this->begin() + index); }
    void RemoveMultiple(int index, int count) { this->erase(this->begin() + index, this->begin() + index + count); }
    // Moves the last element into the gap.
    void FastRemove(int index) {
        if (index != Count() - 1) (*this)[index] = std::move(this->back());
        this->pop_back();
    }
    template <class V> bool FindAndRemove(const V& value) {
        int index = Find(value);
        if (index >= 0) Remove(index);
        return index >= 0;
    }

    void RemoveAll() { this->clear(); }  // keeps the memory
    void Purge() { Base().swap(*this); } // gives it back
    void SetCount(int count) { this->resize(count); }
};
