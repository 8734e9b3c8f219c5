#pragma once
// Curves through points, and curves over time.
//
// Splines with four points run from p2 (t = 0) to p3 (t = 1); p1 and p4 shape them.

#include "mathlib/vector.h"

Vector CatmullRomSpline(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t);
void CatmullRomSplineTangent(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                             Vector& out);
// The outer points first move along their directions until they are as far away as p2 and p3 are from each other, or as
// far along x; the latter keeps curves over time free of loops.
void CatmullRomSplineNormalize(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                               Vector& out);
void CatmullRomSplineNormalizeX(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                                Vector& out);

void KochanekBartelsSpline(float tension, float bias, float continuity, const Vector& p1, const Vector& p2,
                           const Vector& p3, const Vector& p4, float t, Vector& out);
void KochanekBartelsSplineNormalizeX(float tension, float bias, float continuity, const Vector& p1, const Vector& p2,
                                     const Vector& p3, const Vector& p4, float t, Vector& out);

// Smooth, but passes p2 and p3 at a distance.
void UniformBSpline(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t, Vector& out);

// Leaves p2 slowly and arrives slowly at p3; the outer points do nothing.
void CubicSpline(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t, Vector& out);
void CubicSplineNormalizeX(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                           Vector& out);

// From p1 to p2 with the tangents d1 and d2.
void HermiteSpline(const Vector& p1, const Vector& p2, const Vector& d1, const Vector& d2, float t, Vector& out);

// From 0 to 1 for x from 0 to 1. A bias or gain of 0.5 changes nothing.
float Bias(float x, float bias);
float Gain(float x, float gain);
float CosineEase(float x);

// Slows down evenly and stops at the end: the place after `time`, or the distance that then remains.
float DecelerationCurve(float start, float end, float deceleration, float time);
float DecelerationRemaining(float distance, float deceleration, float time);
