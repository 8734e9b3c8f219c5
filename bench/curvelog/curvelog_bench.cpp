// Recordings with a hundred thousand keys.

#include "curvelog/log.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kKeys = 100'000;

template <class T> class Recording {
public:
    // The classes must be known before the log is created below. Undo is off just for the creation
    // and is back to its former state when the constructor ends.
    Recording() : m_File(g_pDataModel->FindOrCreateFileId("z:/bench.dmx")) {
        g_pDataModel->AddElementClasses(g_CurveLogClasses);
        const CDisableUndo disableUndo;
        m_pLog = ElementCast<CDmeTypedLog<T>>(CreateLogForAttributeType(DmValueType<T>::type, m_File));
    }
    // The history goes too, so that the steps of one recording don't pile up while the next is
    // measured.
    ~Recording() {
        g_pDataModel->RemoveFileId(m_File);
        g_pDataModel->WipeUndo();
    }
    void Record(int offset = 0) {
        // The keys go to the layer that is on top at the time of the call. MeasureEdit uses this
        // to fill a second layer with the same method.
        auto* layer = m_pLog->GetTopLayer();
        T value = DmValueType<T>::Default();
        for (int i = 0; i < kKeys; ++i) {
            // Only the first float of the value is set, so T must begin with one. The rest of a
            // quaternion keeps its default.
            reinterpret_cast<float&>(value) = float(i * i % 97);
            // The times ascend by 10, from the offset up to the offset + 999,990.
            layer->AppendKey({i * 10 + offset}, value);
        }
    }
    CDmeTypedLog<T>* operator->() const { return m_pLog; }

private:
    const DmFileId_t m_File;
    CDmeTypedLog<T>* m_pLog;
};

template <class T> void Record(benchmark::State& state) {
    for (auto _ : state) {
        // The undo scope is declared after the recording and so closes first, before the
        // destructor of the recording wipes the history. Creation and removal are in the time.
        Recording<T> recording;
        const CUndoScope undo("record");
        recording.Record();
    }
    state.SetItemsProcessed(state.iterations() * kKeys);
}
BENCHMARK(Record<float>)->Unit(benchmark::kMillisecond);

template <class T> void Play(benchmark::State& state) {
    Recording<T> recording;
    const CDisableUndo disableUndo;
    recording.Record();
    // With 1 the log gets its curve info before the first read; with 0 it is read without.
    if (state.range(0)) recording->GetOrCreateCurveInfo();
    // Each time lies halfway between two keys, so no read hits a key. The last, 999,995, lies
    // after the last key.
    for (auto _ : state)
        for (int i = 0; i < kKeys; ++i) benchmark::DoNotOptimize(recording->GetValue({i * 10 + 5}));
    state.SetItemsProcessed(state.iterations() * kKeys);
}
BENCHMARK(Play<float>)->ArgName("curves")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(Play<QuaternionStorage>)->ArgName("curves")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Only the edit itself is timed. The recording is on the heap so that it can be destroyed while
// the clock stands still, after the undo scope has closed.
template <class Edit> void MeasureEdit(benchmark::State& state, Edit edit) {
    for (auto _ : state) {
        state.PauseTiming();
        auto recording = std::make_unique<Recording<float>>();
        {
            const CDisableUndo disableUndo;
            recording->Record();
            (*recording)->AddNewLayer();
            // The offset of 500,000 lets the new layer begin in the middle of the lower one, so
            // the two overlap in half of their keys.
            recording->Record(kKeys * 5);
        }
        {
            const CUndoScope undo("edit");
            state.ResumeTiming();
            edit(*recording->operator->());
            state.PauseTiming();
        }
        recording.reset();
        // The clock must run again at the end of a pass, since the next one begins by pausing it.
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(MeasureEdit, flatten, [](CDmeFloatLog& log) { log.FlattenLayers(0); })->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MeasureEdit, smooth, [](CDmeFloatLog& log) {
    log.GetTopLayer()->FilterByBinomialKernel(0, kKeys, 4, {}, 1);
})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MeasureEdit, blend, [](CDmeFloatLog& log) {
    log.BlendTopLayerWithLayer({}, 0);
})->Unit(benchmark::kMillisecond);

} // namespace
