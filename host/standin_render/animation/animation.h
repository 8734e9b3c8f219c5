#pragma once
// Plays the sequences of models, and animation graphs.
//
//     StandInAnimation animation; // is g_pAnimationSystemUtils until it goes

#include "iface/animationhelper.h"

class StandInAnimation final : private IAnimationSystemUtils {
public:
    StandInAnimation();
    ~StandInAnimation();
    StandInAnimation(const StandInAnimation&) = delete;

private:
    std::unique_ptr<IAnimationHelper> CreateAnimationHelper(const CResourceHandle& model) override;
};
