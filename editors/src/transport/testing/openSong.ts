/*
 * Builds the page that transport tests run against: stubbed browser globals, a store composed of
 * the page's slices, and a song laid into it. The bridge factory is bound so that each bridge it
 * makes talks to a WatchedHost, which notes the commands it gets and can hold back its answers.
 * openTransport adds the shared player to this. What is bound or acquired here is given back
 * through onTestFinished, so these functions have to be called inside a running test.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import {
  type AppState,
  appStorePort,
  compositionSlice,
  selectionSlice,
  setProjectReplica,
} from "@corvane/page/appState";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { initializationSlice, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice, type RootStore } from "@corvane/page/store";
import { SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { MockSidecarTransport, type SidecarTransport, transportSlice } from "@corvane/playback/host";
import { hardResetPlaybackEngine, playbackBridgeFactory } from "@corvane/playback/player";
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { onTestFinished, vi } from "vitest";
import { recordingSlice } from "../../recording/recordingSlice.ts";
import { acquireSharedPlayback, releaseSharedPlayback } from "../index.ts";

const { slice: projectListSlice } = defineStoreSlice("projectList", () => ({ projects: [] }));

type Command<Type extends AudioEngineCommand["type"]> = Extract<AudioEngineCommand, { type: Type }>;

/** The host in the page, which keeps what it was told. */
export class WatchedHost extends MockSidecarTransport {
  readonly commands: AudioEngineCommand[] = [];
  /**
   * Keyed by the type of the request, not of a command within a batch. Entries stay after their
   * release, when the resolved promise lets later requests straight through.
   */
  readonly #held = new Map<string, PromiseWithResolvers<void>>();

  override async send(request: Parameters<SidecarTransport["send"]>[0]): Promise<void> {
    // Noted before the hold below, so a test can see a command whose batch is still unanswered.
    if (request.type === "command_batch") this.commands.push(...request.batch.commands);
    await this.#held.get(request.type)?.promise;
    await super.send(request);
  }

  /** These requests aren't answered until the function that it answers is called. */
  hold(...types: readonly string[]): () => void {
    const held = Promise.withResolvers<void>();
    // All the types share one promise, so a single call releases them together. Holding a type
    // again replaces its promise, but requests already waiting stay with the earlier one.
    for (const type of types) this.#held.set(type, held);
    return held.resolve;
  }

  all<Type extends AudioEngineCommand["type"]>(type: Type): readonly Command<Type>[] {
    return this.commands.filter((command): command is Command<Type> => command.type === type);
  }

  /**
   * Undefined as long as no command of this type has been sent.
   */
  last<Type extends AudioEngineCommand["type"]>(type: Type): Command<Type> | undefined {
    return this.all(type).at(-1);
  }
}

/** The engine takes the next order to play, but doesn't begin. Answers the function that lets it give the order up. */
export function holdStart(): () => void {
  // Each read of the diagnostics returns this same object, so raising the count below shows at the
  // next read without another mock.
  const diagnostics = { playing: false, playIntentsDropped: 0 };
  const read = vi.spyOn(SidecarPlaybackBridge.prototype, "getDiagnostics").mockReturnValue(diagnostics as never);
  onTestFinished(() => read.mockRestore());
  return () => {
    diagnostics.playIntentsDropped += 1;
  };
}

/** A page with an open song of one track, and the real engine bridge on the host in the page. */
export function openSong({
  tracks = [testTrack(1, { presetId: "Saw Wave" })],
  clips = [testClip(1, { ravoscript: "N: C4 @1:1 → 4", lengthBeats: 64 })],
}: {
  readonly tracks?: readonly TrackRecord[];
  readonly clips?: readonly ClipRecord[];
} = {}) {
  vi.stubGlobal(
    "AudioContext",
    class {
      readonly state = "running";
      get currentTime() {
        // Seconds, as in a real AudioContext: 1500 ms on the page's clock reads as 1.5.
        return performance.now() / 1000;
      }
    },
  );
  const getAudioIoPreferences = async () => ({ ok: false });
  const hostListeners = new Set<(event: object) => void>();
  const onEvent = (listener: (event: object) => void) => {
    hostListeners.add(listener);
    return () => hostListeners.delete(listener);
  };
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { onEvent, getAudioIoPreferences } });
  // The callback gets the time at which the frame was requested, not the time at which it runs.
  vi.stubGlobal("requestAnimationFrame", (run: FrameRequestCallback) => setTimeout(run, 0, performance.now()));
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("document", Object.assign(new EventTarget(), { visibilityState: "visible" }));
  const { api: store, bind } = composeStoreSlices(
    recordingSlice,
    transportSlice,
    parameterInteractionSlice,
    sessionSlice,
    initializationSlice,
    selectionSlice,
    compositionSlice,
    projectListSlice,
  );
  // Binds at once; only the function that this returns waits for the end of the test.
  onTestFinished(bind());
  onTestFinished(appStorePort.bind(store as unknown as RootStore<AppState>));
  store.setState({ bootstrapStatus: "ready" });
  const byId = <Entity extends { readonly id: string }>(entities: readonly Entity[]) =>
    new Map(entities.map((entity) => [entity.id, entity]));
  // Another id shows the same tracks and clips as a different project, which lets a test switch
  // projects while something plays.
  const showProject = (projectId: string) => {
    const clipIds = (trackId: string) => clips.filter((clip) => clip.trackId === trackId).map(({ id }) => id);
    setProjectReplica({
      entities: { tracks: byId(tracks), clips: byId(clips), automationLanes: new Map() },
      lists: {
        tracksByProject: new Map([[projectId, tracks.map(({ id }) => id)]]),
        clipsByTrack: new Map(tracks.map(({ id }) => [id, clipIds(id)])),
        automationLanesByTrack: new Map(),
        masterAutomationLaneIds: [],
      },
    });
    // Comes after the replica, so whoever reacts to the new id already finds its tracks.
    store.setState({ projectId });
  };
  showProject("song");
  const hosts: WatchedHost[] = [];
  onTestFinished(
    playbackBridgeFactory.bind((options) => {
      // A new bridge gets a new host with an empty record, and host() then answers that one.
      hosts.push(new WatchedHost());
      return new SidecarPlaybackBridge({ ...options, transport: hosts.at(-1)! });
    }),
  );
  // Handed over uncalled. Vitest runs these hooks in reverse order, so the engine is reset while
  // the factory and the store are still bound.
  onTestFinished(hardResetPlaybackEngine);
  const tellOfHost = (event: string, payload: object) => {
    for (const listener of hostListeners) listener({ type: "event", event, payload });
  };
  return { store, showProject, tellOfHost, host: () => hosts.at(-1)! };
}

/** The same, with the page's player and its transport. */
export function openTransport(...song: Parameters<typeof openSong>) {
  const opened = openSong(...song);
  const player = acquireSharedPlayback();
  onTestFinished(releaseSharedPlayback);
  return { ...opened, player };
}
