/*
 * Evaluates cubic curves and measures them by adding up chords. Sampling and measuring both go
 * through BezierPoint with evenly spaced u, so the count that MeasureCubicBezierLength reports can
 * be handed to SampleCubicBezier to get the same points.
 */
#include "mathlib/bezier.h"

#include <algorithm>

Vector BezierPoint(const Vector control[4], float u) {
    const float v = 1 - u;
    return v * v * v * control[0] + 3 * v * v * u * control[1] + 3 * v * u * u * control[2] + u * u * u * control[3];
}

Vector BezierDerivative(const Vector control[4], float u) {
    const float v = 1 - u;
    // The change per unit of u, not a direction of length 1.
    return 3 * (v * v * (control[1] - control[0]) + 2 * v * u * (control[2] - control[1]) +
                u * u * (control[3] - control[2]));
}

void SampleCubicBezier(const Vector control[4], Vector* positions, int count, Vector* tangents) {
    // Fewer than 2 would divide by 0 below.
    for (int i = 0; i < count && count >= 2; ++i) {
        const float u = float(i) / float(count - 1);
        positions[i] = BezierPoint(control, u);
        if (tangents) tangents[i] = BezierDerivative(control, u);
    }
}

float MeasureCubicBezierLength(const Vector control[4], float tolerance, int* sampleCount) {
    // A curve that comes back to where it began has a length, too.
    const bool isPoint = std::all_of(control + 1, control + 4, [control](const Vector& p) { return p == control[0]; });
    float length = 0;
    int samples = 2;
    for (; samples <= 128; samples *= 2) {
        const float before = length;
        length = 0;
        Vector last = control[0];
        for (int i = 1; i < samples; ++i) {
            const Vector next = BezierPoint(control, float(i) / float(samples - 1));
            length += (next - last).Length();
            last = next;
        }
        // Stops once doubling the samples hardly changes the length. A straight line of length 3
        // at tolerance 1 gives 3 with 2 samples and 3 again with 4, so it stops at 4. A closed
        // curve measures 0 with 2 samples and has to go on, which is why equality does not stop
        // the loop and a mere point needs isPoint.
        if (!(std::abs(length - before) >= tolerance * 0.01f * length) || isPoint) break;
    }
    if (sampleCount) *sampleCount = samples;
    return length;
}
