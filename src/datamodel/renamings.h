#pragma once
// For those who keep the names of elements in an order of their own.

#include <cstdint>

// Every change of an element's name counts, whoever makes it: with the same number, all names are the same.
uint64_t GetRenamingCount();
