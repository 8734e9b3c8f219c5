#pragma once
// The random numbers of an evaluation.
//
// Each element draws from a sequence of its own. Its seed is kept with the placed smart prop, so that the element looks
// the same again whatever happens to others. An element that draws after it has evaluated a child gets the same number
// each time: what it needs has to be drawn before.

#include "mathlib/vector.h"
#include "morv0/random.h"

#include <span>

class CSmartPropEvaluationContext;

class CSmartPropRandomStream {
public:
    explicit CSmartPropRandomStream(CSmartPropEvaluationContext& context) : m_Context(context) {}

    // The minimum, and nothing is drawn, unless it is less than the maximum.
    float RandomFloat(float min, float max);
    int32_t RandomInt(int32_t min, int32_t max);
    float RandomUnitFloat();
    // An index, by the weights; -1 when there are none.
    int32_t PickWeighted(std::span<const float> weights);
    // Evenly spread between the two radii, in any order. The origin, and nothing is drawn, unless one is above 0.
    Vector2D RandomPointInCircle(float radiusA, float radiusB);
    Vector RandomPointInSphere(float radiusA, float radiusB);

    void BeginElement() { Restart(State::SeedPending); }
    void EndElement() { Restart(State::ResetEachDraw); }

private:
    enum class State { SeedPending, Seeded, ResetEachDraw };
    void Restart(State state);
    void EnsureSeeded();

    CSmartPropEvaluationContext& m_Context;
    State m_State = State::SeedPending;
    CUniformRandomStreamImpl m_Stream;
};

// The first index at which the sum of the weights exceeds `draw`, or 0.
int32_t FindWeighted(std::span<const float> weights, float draw);
