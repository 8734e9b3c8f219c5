#pragma once
// A small particle system for a host without a game. It plays kpcf files of this form:
//
//     {
//         max_particles = 60
//         emitter = { rate = 4.0, lifetime = [ 6.0, 9.0 ], box = [ 64.0, 64.0, 0.0 ] }
//         motion = { velocity = [ 0.0, 0.0, 14.0 ], gravity = -20.0, drag = 0.02, turbulence = 6.0,
//                    bounce = 0.5 }
//         renderer = { radius = [ 6.0, 26.0 ], fade_out = true, additive = false }
//         children = [ resource:"particles/village/sparks.kpcf" ]
//         cost = { radius = 40.0, scale = 1.0, fallback = resource:"…", distance = 2000.0, can_hide = true }
//     }
//
// Everything may be missing. With `bounce`, particles keep that part of their speed when they hit the map, and else fly
// through it. `cost` tells what its effects cost on the screen and what replaces them, how far from the
// viewer they begin, and whether they rest while nobody sees them. Other members are left to other programs.
//
//     StandInParticles particles; // is g_pParticleSystemMgr until it goes, which is after all effects
//
// The same steps give the same particles, once all others have gone.

#include "iface/particlesystem.h"

#include <memory>

class StandInParticles {
public:
    // With the host's console, the variables of particles get their defaults.
    StandInParticles();
    ~StandInParticles();
    StandInParticles(const StandInParticles&) = delete;

    int GetCollectionCount() const; // that live, without their children

private:
    struct Manager;
    std::unique_ptr<Manager> m_pManager;
};
