import { vi } from "vitest";
import { diagnosticsWith } from "../../../host/testing/diagnostics.ts";
import type { PlaybackBridge } from "../../playbackBridge.ts";

type Answers = { [Member in keyof PlaybackBridge]?: PlaybackBridge[Member] };

const done = async () => ({ ok: true });
const yes = async () => true;

/** An engine to which everything succeeds, unless the test says otherwise. Its calls are kept by name. */
export function fakeBridge(answers: Answers = {}) {
  const calls: (readonly [string, ...unknown[]])[] = [];
  const members: Answers = {
    engineKind: "sidecar",
    isReady: () => true,
    isLivePlaybackEngineReady: () => true,
    isDisposed: () => false,
    getDiagnostics: () => diagnosticsWith(),
    getHealth: () => ({ tone: "idle", title: "Native engine ready", detail: "" }),
    playbackPlanFence: () => null,
    initialize: yes,
    waitForProcessorRunning: yes,
    ensureProcessorRunningForMonitor: yes,
    refreshOutputConfiguration: yes,
    onPlaybackStart: yes,
    prepareForStructuralGraphReset: yes,
    syncProjectTracks: yes,
    refreshNoteBuffersForPlayback: yes,
    prepareAuditionTrack: yes,
    wireTracksForPlayback: done,
    wireChangedTracksForPlayback: done,
    prepareMonitorSamplerTrack: done,
    requestPlaybackAudio: done,
    refreshPlaybackPlanFromProject: done,
    hasCurrentPlaybackPlan: () => true,
    getMissingSynthSampleIds: () => [],
    ...answers,
  };
  const spies = new Map<string, unknown>();
  const bridge = new Proxy(members, {
    get(_, name: keyof PlaybackBridge & string) {
      const member = members[name];
      if (name === "engineKind") return member;
      // Else it would be taken for a promise.
      if ((name as string) === "then") return undefined;
      if (!spies.has(name)) {
        const answer = (member ?? (() => undefined)) as (...values: unknown[]) => unknown;
        spies.set(
          name,
          vi.fn((...values: unknown[]) => {
            calls.push([name, ...values]);
            return answer(...values);
          }),
        );
      }
      return spies.get(name);
    },
  }) as PlaybackBridge;
  /** Of these operations, in order. */
  const callsOf = (...names: (keyof PlaybackBridge)[]) =>
    calls.filter(([name]) => names.includes(name as keyof PlaybackBridge));
  return { bridge, calls, callsOf };
}

/** The page's audio clock, which the test sets in seconds. */
export function fakeAudioClock() {
  const clock = { state: "running", currentTime: 100 };
  vi.stubGlobal(
    "AudioContext",
    class {
      constructor() {
        // biome-ignore lint/correctness/noConstructorReturn: the page keeps the one clock that the test holds
        return clock;
      }
    },
  );
  return clock;
}
