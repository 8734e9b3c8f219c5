#pragma once
// An animation while it is built: streams of data with one value for each frame.
//
//   CAnimFrameData animation(30);
//   int hip = animation.AddStream("hip", MeshStreamType::Transform);
//   int knee = animation.AddStream("knee", MeshStreamType::Transform);
//   animation.SetStreamParent(knee, hip);
//   animation.SetFrameCount(20);
//   animation.GetStream(knee).GetValues<CTransform>()[3].position = Vector(0, 0, 12);
//
// Bones are streams of type Transform, and refer to their parents by number. Everything else that an animation changes
// has streams of other types. Ranges, blends and what turns whole animations are in the headers beside this one.

#include "mathlib/transform.h"
#include "polygonmesh/meshdatastream.h"

class CAnimFrameStream : public CMeshDataStream {
public:
    using CMeshDataStream::CMeshDataStream;

    enum Flags : uint32_t { SKIP_IN_WHOLE_TRANSFORMS = 1 };

    int m_nParent = -1; // the stream of the parent bone
    uint32_t m_nAnimFlags = 0;

    // The value at a frame. Beyond the frames, and in a stream of another kind, that is 0 or no transform.
    template <class T> T GetFrame(int frame) const {
        const std::span<const T> values = GetValues<T>();
        return frame >= 0 && frame < int(values.size()) ? values[frame] : T{};
    }
};

// A bone among those of an animation. Parents come before their children.
struct AnimBone_t {
    int stream;
    int parentStream; // -1 for a root
    int parent;       // the parent's place among the bones; -1 when it isn't one of them
    int depth;        // the number of its ancestors
    bool isLeaf;
};

class CAnimFrameData {
public:
    explicit CAnimFrameData(float frameRate = 30) : m_flFrameRate(frameRate) {}

    // Whether bones are placed in the model, or relative to their parents. See bonespaces.h.
    bool m_bModelSpace = false;
    bool m_bAuxiliary = false; // the owner's, and copied with the frame rate

    void Purge() { *this = CAnimFrameData(); }
    float GetFrameRate() const { return m_flFrameRate; }
    void SetFrameRate(float rate); // below 0 the animation runs backwards from now on, at the positive rate

    int GetFrameCount() const { return m_nFrameCount; }
    void SetFrameCount(int count); // new frames have the streams' default values
    int AddFrame();                // its number

    int GetStreamCount() const { return m_Streams.Count(); }
    bool IsValidStreamIndex(int index) const { return m_Streams.IsValidIndex(index); }
    // -1 when there is a stream of that type and name, in any case. Without a default value it is 0 or no transform.
    int AddStream(TextView name, MeshStreamType type, const void* defaultValue = nullptr);
    int FindStream(TextView name, MeshStreamType type) const; // -1 for none
    // "InvalidStream", which has no type and no values, for an index out of range.
    CAnimFrameStream& GetStream(int index);
    const CAnimFrameStream& GetStream(int index) const;
    const char* GetStreamName(int index) const { return GetStream(index).GetName().Get(); }
    MeshStreamType GetStreamType(int index) const { return GetStream(index).GetType(); }
    CUtlVector<CAnimFrameStream*> GetStreams();
    CUtlVector<CAnimFrameStream*> GetStreamsOfType(MeshStreamType type);
    bool StreamHasFlags(int index, uint32_t flags) const;
    // False when the parent is no bone. -1 is no parent.
    bool SetStreamParent(int index, int parent);
    CUtlVector<CUtlString> GetStreamNames() const;
    bool RenameStream(int index, TextView name); // false when another one of its type has that name
    // False, and nothing changes, unless there is a name for each stream and no two are equal in any case.
    bool RenameStreams(std::span<const CUtlString> names);
    void RemoveAllStreams(); // and all frames

    enum CopyFlags : uint32_t { COPY_FRAMES = 1, COPY_SETTINGS = 2, COPY_ALL = 3 };
    // What isn't copied of frames and streams is gone. Nothing happens without flags.
    void CopyFrom(const CAnimFrameData& source, uint32_t flags = COPY_ALL);

    void Reverse();
    void SetBoneScale(float scale); // of all transforms in all frames
    CUtlVector<AnimBone_t> BuildBoneHierarchy() const;

private:
    float m_flFrameRate;
    int m_nFrameCount = 0;
    CUtlVector<CAnimFrameStream> m_Streams;
};
