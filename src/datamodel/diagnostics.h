#pragma once
// What elements cost in memory, and which texts the data model keeps. Nothing is changed.

#include "datamodel/element.h"

struct DmMemoryUsage_t {
    int64_t outer = 0;     // bytes of the members of derived classes, without those that are attributes
    int64_t inner = 0;     // of CDmElement itself
    int64_t datamodel = 0; // of its places in tables
    int64_t refs = 0;      // of the list of those that refer to it
    int64_t atts = 0;      // of attributes without their values
    int64_t data = 0;      // of the values
    int attributeCount = 0;

    int64_t Total() const { return outer + inner + datamodel + refs + atts + data; }
    DmMemoryUsage_t& operator+=(const DmMemoryUsage_t& other);
};

// Of the element and of all that it refers to, each element once.
DmMemoryUsage_t EstimateMemoryUsage(CDmElement* element, DmTraversalDepth_t depth = DmTraversalDepth_t::All);

// Prints a table by type of element, the largest types last. The invalid handle stands for all elements.
void DisplayMemoryStats(DmElementHandle_t element = {});

// Writes a list of all texts with the number of their uses to a new file in the current folder.
void DumpSymbolStatistics();
