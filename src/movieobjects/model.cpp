/*
 * Registers the element classes of models and looks up predefined axis systems by number.
 */
#include "movieobjects/model.h"

#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeAxisSystem, CDmElement)
ELEMENT_CLASS(CDmeTransformList, CDmElement)
ELEMENT_CLASS(CDmeJoint, CDmeDag)
ELEMENT_CLASS(CDmeModel, CDmeDag)

std::optional<AxisSystem_t> CDmeAxisSystem::GetPredefinedAxisSystem(int predefined) {
    static constexpr AxisSystem_t systems[] = {{3, 1, 0}, {3, -2, 0}, {2, 2, 0}, {3, -2, 0}, {2, 2, 0}, {3, -2, 0}};
    // 0 to 5 pass; -1 or 6 gives an empty result.
    if (predefined < 0 || predefined >= int(std::size(systems))) return {};
    return systems[predefined];
}
