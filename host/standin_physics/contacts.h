#pragma once
// Where hulls, balls and capsules touch what they lie on: at several points, so that they lie still. Bullet's own
// search was tried with its settings. It finds one point for most things, and none for what is exactly as far away
// as it should be: of a room's things on tables, every second one moves when they fall again, and bottles roll off. Its
// exact search for hulls does better, but takes five times as long in heaps of boxes.

#include <BulletCollision/CollisionDispatch/btCollisionCreateFunc.h>
#include <BulletCollision/CollisionDispatch/btCollisionDispatcher.h>

class ContactSearch {
public:
    explicit ContactSearch(btCollisionDispatcher& dispatcher); // which uses it from now on, and mustn't last longer

private:
    template <class Algorithm> struct Maker final : btCollisionAlgorithmCreateFunc {
        btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                       const btCollisionObjectWrapper* first,
                                                       const btCollisionObjectWrapper* second) override;
    };
    std::unique_ptr<btCollisionAlgorithmCreateFunc> m_pHulls, m_pRound;
};
