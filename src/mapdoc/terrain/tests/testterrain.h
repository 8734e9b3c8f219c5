/*
 * Gives each test a map with one 1024 by 512 terrain, and helpers that add elements under it, fill
 * paint layers and wire one element's input to another's output.
 */
#pragma once
// A map with a terrain.

#include "mapdoc/terrain/paintablelayer.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tests/testmap.h"

class TerrainTest : public MapDocTest {
protected:
    TerrainTest() {
        m_pTerrain = m_Map.CreateNode<CMapTerrain>("terrain");
        m_pTerrain->SetScales({1024, 512, 100});
    }

    template <class Element> Element* Add(CMapNode* parent = nullptr) {
        return m_Map.CreateNode<Element>("element", parent ? parent : m_pTerrain);
    }
    void Fill(CMapTerrainLayerPaintable& layer, float value) {
        EXPECT_TRUE(layer.SetValues(std::vector(layer.GetPainting().GetValueCount(), value)));
    }
    template <class Element>
    void Connect(Element& element, CTerrainInput Element::*input, const CMapTerrainElement& to,
                 const char* output = "Out") {
        // A copy is edited so that the element still holds its old input when MarkModified runs;
        // OnNodeChanged comes last, once the new input is in place.
        CTerrainInput connected = element.*input;
        connected.Connect(to, output);
        element.MarkModified();
        element.*input = connected;
        element.OnNodeChanged(MAPNODE_CHANGED);
    }
    static std::vector<CMapTerrainElement*> GetElements(const TerrainUpdateRecords_t& records) {
        std::vector<CMapTerrainElement*> elements;
        for (const auto& record : records) elements.push_back(record->element);
        return elements;
    }

    // Initialised before the constructor's body runs, so the terrain is created inside this scope.
    std::optional<CUndoScope> m_Undo{std::in_place, "Test"}; // reset: the test makes its own steps
    CMapTerrain* m_pTerrain;
};
