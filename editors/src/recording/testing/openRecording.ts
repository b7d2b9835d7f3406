import type { AudioHostError } from "@corvane/agent";
import { getAppView, selectionStore } from "@corvane/page/appState";
import { memoryStorage } from "@corvane/page/appState/testing";
import { closeProjectProjection } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { initializationStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { getSharedMultiTrackPlayer, SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { audioClockNow, type SidecarMessage, transportSlice, transportStore } from "@corvane/playback/host";
import { hardResetPlaybackEngine, playbackBridgeFactory } from "@corvane/playback/player";
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import { onTestFinished, vi } from "vitest";
import { initPlaybackEngine } from "../../transport/index.ts";
import { WatchedHost } from "../../transport/testing/openSong.ts";
import { midiSlice } from "../midi/midiSlice.ts";
import { createRecordingController } from "../recordingController.ts";
import { recordingSlice, recordingStore } from "../recordingSlice.ts";

/** Its song runs as it should, and it tells where it is as often as a real host. */
class RunningHost extends WatchedHost {
  /**
   * Asks about 15 times a second, from construction until `close`. The answers come back through
   * `deliver`.
   */
  readonly #ticker = setInterval(() => void this.send({ id: "", type: "request_diagnostics" }), 66);

  protected override deliver(message: SidecarMessage): void {
    // Later spreads win: the computed place replaces what the host says of itself, and `trouble`
    // replaces both. It is read anew for each message, so a test can change it while the song
    // runs.
    const isDiagnostics = "event" in message && message.event === "diagnostics";
    const payload = isDiagnostics ? { ...(message.payload as object), ...songPlace(), ...trouble } : null;
    super.deliver(payload ? ({ ...message, payload } as SidecarMessage) : message);
  }

  override async close(): Promise<void> {
    // The ticker goes first, so that it sends nothing more to a host that is closing.
    clearInterval(this.#ticker);
    await super.close();
  }
}

/**
 * Shared by all hosts, so it goes on rising when a new one takes over.
 */
let processCount = 0;

/** What the host has to complain about. */
export const trouble: { lastError: AudioHostError | null; estimatedOutputLatencyMs?: number; lateSeconds?: number } = {
  lastError: null,
};

function songPlace(): object {
  const transport = getSharedMultiTrackPlayer()?.transport;
  const anchor = transport?.getPlaybackAudioAnchor();
  // Without an anchor this is -1, which ends below as "not playing", just like an anchor whose
  // time is yet to come. `lateSeconds` holds the reported song back: 0.1 at tempo 240 is 0.4
  // beats.
  const elapsed = anchor ? audioClockNow() - anchor.audioTimeSeconds - (trouble.lateSeconds ?? 0) : -1;
  processCount += 1;
  // Its clock runs with the song: by it, the page knows how old this word is once it reads it.
  const now = { processCount, scheduleClockSeconds: audioClockNow() };
  if (!transport || !anchor || elapsed < 0) return { playing: false, ...now };
  // Half a second after an anchor at beat 4, tempo 240 gives 4 + 0.5 * 240 / 60 = beat 6.
  const beat = anchor.positionBeats + (elapsed * transport.tempo) / 60;
  const { isEnabled, startBeats, endBeats } = transport.loop;
  // The anchor isn't moved when the loop wraps, so the beat is folded here. In a loop from 4 to 8,
  // beat 13 becomes 4 + 9 % 4 = 5, and beat 8 itself is already 4.
  const transportBeats =
    isEnabled && beat >= endBeats ? startBeats + ((beat - startBeats) % (endBeats - startBeats)) : beat;
  return { playing: true, transportBeats, ...now };
}

const hostListeners = new Set<(event: object) => void>();

/** What the main process tells of the host's end, and of the next host. */
export const tellOfHost = (event: string, payload: object): void => {
  for (const listener of hostListeners) listener({ type: "event", event, payload });
};

/** The page's state over the real store, once for all tests of a file. */
export async function openRecordingPage(): Promise<StudioPage> {
  const page = await openStudioPage();
  const Clock = class {
    readonly state = "running";
    get currentTime() {
      // In seconds, as an audio context counts, and moving on without any sound being played.
      return performance.now() / 1000;
    }
  };
  const document = Object.assign(new EventTarget(), { visibilityState: "visible" });
  Object.assign(globalThis, {
    AudioContext: Clock,
    window: new EventTarget(),
    document,
    localStorage: memoryStorage(),
  });
  const getAudioIoPreferences = async () => ({ ok: false });
  const registerProjectSampleAsset = async () => ({ ok: true, data: {} });
  const onEvent = (listener: (event: object) => void) => {
    hostListeners.add(listener);
    return () => hostListeners.delete(listener);
  };
  const audioSidecar = { onEvent, getAudioIoPreferences, registerProjectSampleAsset };
  // The desktop object has to exist by now, as `Object.assign` throws for an undefined target.
  Object.assign(globalThis.corvaneDesktop!, { audioSidecar });
  composeStoreSlices(transportSlice, parameterInteractionSlice, recordingSlice, midiSlice).bind();
  // The transport comes after the spread, so it wins over one in the options. Each bridge gets a
  // host of its own, and with it a ticker.
  playbackBridgeFactory.bind((options) => new SidecarPlaybackBridge({ ...options, transport: new RunningHost() }));
  return page;
}

/**
 * Raised before each use, so no two songs opened in a test file share a project id.
 */
let projectNumber = 870_000;

/** A song at 240 beats a minute, with its engine and whoever records it. */
export async function openRecording(
  clips: readonly ClipRecord[],
  tracks: readonly TrackRecord[] = [testTrack(1, { presetId: "Saw Wave" })],
) {
  projectNumber += 1;
  const projectId = testId(projectNumber);
  await openProject(testProject(projectId, tracks, clips, { tempo: 240 }));
  initializationStore.setState({ bootstrapStatus: "ready" });
  // Needs at least one track: an empty list would throw here.
  selectionStore.getState().switchTrack(tracks[0]!.id);
  // Vitest runs these callbacks in reverse order: the controller is unmounted first, then the
  // engine is stopped and reset, and the project is closed last.
  onTestFinished(() => closeProjectProjection(projectId, { wasActive: true }));
  const notify = vi.fn();
  onTestFinished(hardResetPlaybackEngine);
  onTestFinished(initPlaybackEngine({ notify, isRecording: () => true }));
  // Throwing makes `waitFor` try again. After five seconds it gives up with the last error, which
  // tells the state and tempo that it was stuck at.
  await vi.waitFor(() => {
    const { playbackReadiness, tempo } = transportStore.getState();
    if (playbackReadiness !== "ready" || tempo !== 240) throw new Error(`${playbackReadiness} at ${tempo}`);
  }, 5000);
  const controller = createRecordingController(notify);
  const unmount = controller.mount();
  // A test may also call `unmount` itself, and then it runs a second time at the end.
  onTestFinished(unmount);
  const status = () => recordingStore.getState().recordingStatus;
  return {
    projectId,
    notify,
    controller,
    unmount,
    /** Each clip's place and notes. */
    clips: () =>
      Array.from(getAppView().entities.clips.values(), ({ trackId, startBeat, lengthBeats, ravoscript }) => ({
        trackId,
        startBeat,
        lengthBeats,
        notes: ravoscript.trim().split("\n"),
      })),
    async start() {
      controller.startRecording();
      // Starting takes a while, so the status decides when the test may go on.
      await until(() => status() === "recording");
    },
  };
}

export const until = (isSo: () => boolean): Promise<void> =>
  vi.waitFor(() => {
    if (!isSo()) throw new Error("It isn't so.");
  }, 8000);

/** The store takes only sounds that it has. It has those of the clips with which a project begins. */
export const knownSound = {
  assetId: testId(50),
  contentHash: "a".repeat(64),
  byteLength: 1000,
  mediaType: "audio/wav",
  durationSeconds: 100,
};

/** Answers as the main process does, for sound that is recorded from the start of the capture to its end. */
export function standInCapture() {
  const requestKey = crypto.randomUUID();
  let startSeconds = 0;
  let countedInSeconds = 0;
  type Transport = NonNullable<ReturnType<typeof getSharedMultiTrackPlayer>>["transport"];
  /** Of the take's own start, wherever the song goes later. */
  let anchor: ReturnType<Transport["getPlaybackAudioAnchor"]> = null;
  const findAnchor = ({ isPlaying }: { readonly isPlaying: boolean }) => {
    // Keeps the first anchor since the capture began: later jumps of the song leave it alone.
    if (isPlaying) anchor ??= getSharedMultiTrackPlayer()?.transport.getPlaybackAudioAnchor() ?? null;
  };
  onTestFinished(transportStore.subscribe(findAnchor));
  const ok = async () => ({ ok: true as const });
  const host = {
    startCapture: vi.fn(async (): Promise<object> => {
      startSeconds = audioClockNow();
      anchor = null;
      // If the song is already playing, the store may have no change to tell of, so the anchor is
      // looked for at once.
      findAnchor(transportStore.getState());
      return { ok: true, transportStartSeconds: 0 };
    }),
    stopCapture: vi.fn(ok),
    forgetTake: vi.fn(ok),
    recoverTakes: vi.fn(async () => ({ ok: true, takes: [] as never[] })),
    commitClip: vi.fn(async () => {
      const { transport } = getSharedMultiTrackPlayer()!;
      const durationSeconds = audioClockNow() - startSeconds;
      if (anchor) countedInSeconds = anchor.audioTimeSeconds - startSeconds;
      // Goes back from the anchor to the start of the capture. Captured from 10 s with the song
      // starting at 11 s on beat 4, tempo 240 makes that second 4 beats, so the sound belongs at
      // beat 0. If the song began before the capture, the seconds are negative and the place lies
      // after the anchor. Without an anchor there is no place, and `timingAvailable` is false.
      const placementBeat = anchor ? anchor.positionBeats - (countedInSeconds * transport.tempo) / 60 : null;
      // Spread after `knownSound`, so the measured duration replaces its 100 seconds and agrees
      // with the one in `capture`.
      const sound = { durationSeconds, channels: 1, sampleRate: 48_000 };
      return {
        ok: true,
        requestKey,
        importResult: { ...knownSound, ...sound, extension: "wav", clipName: "Take" },
        capture: {
          ...sound,
          transportStartSeconds: 0,
          transportEndSeconds: durationSeconds,
          placementBeat,
          placementOffsetSeconds: 0,
          leadingTrimSeconds: 0,
          timingAvailable: placementBeat !== null,
          isCut: false,
          missingFrames: 0,
        },
      };
    }),
  };
  Object.assign(globalThis.corvaneDesktop!, { audioRecording: host });
  // The seconds are handed out by a function because they are known only once a clip has been
  // committed.
  return { ...host, requestKey, countedInSeconds: () => countedInSeconds };
}
