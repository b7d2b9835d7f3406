/*
 * Runs the life of a single preview, from a selection or a button press through loading and
 * starting to its end. Each start or stop raises a generation number, and work that finds itself
 * outdated after an await gives up silently. Changes of state go through publish, which also runs
 * the poll that learns from the host when a preview is over. Whether the host still has to be
 * stopped is tracked apart from the visible state, since an earlier preview may sound while the
 * next one loads.
 */
import type { FileBrowserFileKind, PreviewNote, PreviewTiming, SidecarDiagnostics } from "@corvane/agent";
import { sleep } from "@corvane/page/time";
import { declaredFailureCode } from "../state/dirFailure.ts";
import { decodeMidiPreviewNotes } from "./decodeMidiPreviewNotes.ts";
import { FilePreviewError, type PreviewFailureCode, previewFailureCode } from "./previewFailures.ts";
import { type PreviewSurroundings, previewStartRequest } from "./previewTiming.ts";

/**
 * Moving on to another row within this time cancels the start, so rows passed quickly are not
 * loaded.
 */
export const AUTO_PREVIEW_DELAY_MS = 80;
export const PREVIEW_STATUS_POLL_MS = 100;
export const PREVIEW_BUSY_RETRY_MS = 250;
export const PREVIEW_BUSY_RETRY_LIMIT_MS = 3000;
/** So long the host may still speak of an earlier preview. */
export const PREVIEW_START_GRACE_MS = 2000;
/**
 * After this number the count goes back to 1; 0 is never given out.
 */
export const PREVIEW_START_ID_MAX = 4_294_967_295;

export interface FilePreviewTarget {
  /** That of its row. */
  readonly key: string;
  readonly rootId: string;
  readonly relPath: string;
  readonly kind: FileBrowserFileKind;
}

export interface FilePreviewSnapshot {
  readonly playingKey: string | null;
  readonly state: "idle" | "loading" | "playing" | "error";
  readonly error: PreviewFailureCode | null;
}

export const IDLE_FILE_PREVIEW_STATE: FilePreviewSnapshot = { playingKey: null, state: "idle", error: null };

export const isFilePreviewActive = ({ state }: FilePreviewSnapshot): boolean =>
  state === "loading" || state === "playing";

/**
 * Only the row whose key is playing gets the real state. The others share one idle object, which
 * keeps its identity between calls.
 */
export const previewStateForKey = (snapshot: FilePreviewSnapshot, key: string): FilePreviewSnapshot =>
  snapshot.playingKey === key ? snapshot : IDLE_FILE_PREVIEW_STATE;

export type PreviewHostStatus = NonNullable<SidecarDiagnostics["preview"]>;

/** Commands answer whether the host took them. */
export interface FilePreviewClient {
  load(target: FilePreviewTarget, previewId: string): Promise<unknown>;
  startAudio(previewId: string, timing: PreviewTiming): Promise<boolean>;
  startMidi(notes: readonly PreviewNote[], timing: PreviewTiming): Promise<boolean>;
  stop(): Promise<boolean>;
  setGain(gain: number): Promise<boolean>;
}

interface FilePreviewPlayerOptions {
  readonly client: FilePreviewClient;
  readonly readMidi: (target: FilePreviewTarget) => Promise<Uint8Array>;
  readonly timing: () => PreviewSurroundings;
  readonly options: () => { readonly loop: boolean; readonly gain: number };
  readonly hostStatus: () => PreviewHostStatus | null;
  /** In milliseconds. */
  readonly now?: () => number;
}

/** Plays one file at a time beside the song. The newest request wins: an older one changes nothing any more. */
export function createFilePreviewPlayer({
  client,
  readMidi,
  timing,
  options,
  hostStatus,
  now = Date.now,
}: FilePreviewPlayerOptions) {
  const listeners = new Set<() => void>();
  /** A file that was loaded before is found again in the host by its id. */
  const previewIds = new Map<string, string>();
  let snapshot = IDLE_FILE_PREVIEW_STATE;
  let generation = 0;
  let autoPreviewTimer: ReturnType<typeof setTimeout> | undefined;
  let statusPoll: ReturnType<typeof setInterval> | undefined;
  /** The host was told to play, and has neither ended it nor been told to stop. */
  let isStarted = false;
  let startId = 0;
  let startedAt = 0;
  let isSeenByHost = false;

  // An equal state is dropped, so getSnapshot keeps returning the same object and listeners are
  // not called for nothing. The old poll is cleared on each change, so there is never more than
  // one, and only while playing.
  function publish(next: FilePreviewSnapshot): void {
    const { playingKey, state, error } = snapshot;
    if (next.playingKey === playingKey && next.state === state && next.error === error) return;
    snapshot = next;
    clearInterval(statusPoll);
    if (next.state === "playing") statusPoll = setInterval(() => observe(hostStatus()), PREVIEW_STATUS_POLL_MS);
    for (const listener of listeners) listener();
  }

  function stopHost(): void {
    if (!isStarted) return;
    // Cleared before the command goes out, so one start brings at most one stop.
    isStarted = false;
    void client.stop();
  }

  function stop(): void {
    clearTimeout(autoPreviewTimer);
    // Makes any start still in progress stale, so it cannot publish after the stop.
    generation += 1;
    stopHost();
    publish(IDLE_FILE_PREVIEW_STATE);
  }

  // Sends no stop for an earlier preview. isStarted still covers that one, so a stop during
  // loading or a failure to load ends it.
  async function start(target: FilePreviewTarget): Promise<void> {
    clearTimeout(autoPreviewTimer);
    generation += 1;
    const own = generation;
    const isStale = () => own !== generation;
    publish({ playingKey: target.key, state: "loading", error: null });
    try {
      const sendStart = await prepare(target, isStale);
      if (isStale()) return;
      // Read after loading, so that a loop or volume changed in the meantime counts. There must be
      // no await from the check above to the sending of the start.
      const { loop, gain } = options();
      const request = previewStartRequest(timing(), loop, takeStartId());
      // Both at once: a stop that came between them would end nothing, and nobody could end what then begins.
      void client.setGain(gain);
      const isTaken = await sendStart(request);
      // Nothing needs undoing here: whoever made this start stale has already sent a stop or begun
      // its own start.
      if (isStale()) return;
      if (!isTaken) throw new FilePreviewError("unavailable");
      publish({ playingKey: target.key, state: "playing", error: null });
    } catch (error) {
      if (isStale()) return;
      stopHost();
      publish({ playingKey: target.key, state: "error", error: previewFailureCode(error) });
    }
  }

  /** Answers what starts the file, once it is ready. */
  async function prepare(target: FilePreviewTarget, isStale: () => boolean) {
    if (target.kind === "midi") {
      const notes = await decodeMidiPreviewNotes(await readMidi(target));
      return (request: PreviewTiming) => client.startMidi(notes, request);
    }
    // Entries are never removed, so the size gives a fresh number: the third audio file becomes
    // fb-3. A file keeps its id even if loading it fails.
    const previewId = previewIds.get(target.key) ?? `fb-${previewIds.size + 1}`;
    previewIds.set(target.key, previewId);
    await loadWhenFree(target, previewId, isStale);
    return (request: PreviewTiming) => client.startAudio(previewId, request);
  }

  async function loadWhenFree(target: FilePreviewTarget, previewId: string, isStale: () => boolean): Promise<void> {
    const firstAttempt = now();
    // Returns normally when stale, so the caller has to check again before it starts anything.
    while (!isStale()) {
      try {
        await client.load(target, previewId);
        return;
      } catch (error) {
        // The coming wait is counted in advance: at 2500 ms there is one more try, at 2750 the
        // error is passed on. Failures other than "preview_busy" are passed on at once.
        const isOver = now() + PREVIEW_BUSY_RETRY_MS - firstAttempt >= PREVIEW_BUSY_RETRY_LIMIT_MS;
        if (declaredFailureCode(error) !== "preview_busy" || isOver) throw error;
      }
      await sleep(PREVIEW_BUSY_RETRY_MS);
    }
  }

  function takeStartId(): number {
    const following = (id: number) => (id >= PREVIEW_START_ID_MAX ? 1 : id + 1);
    startId = following(startId);
    // The host outlives the page: it may still report the end of an earlier preview that had this very id.
    if (hostStatus()?.startId === startId) startId = following(startId);
    isSeenByHost = false;
    startedAt = now();
    // Set before the host has answered, so that a stop during that time is really sent.
    isStarted = true;
    return startId;
  }

  /** Finds out that the preview has ended, or has been replaced by somebody else's. */
  function observe(status: PreviewHostStatus | null): void {
    if (snapshot.state !== "playing" || !status) return;
    const isOurs = status.startId === startId;
    // A foreign number ends the preview at once if the host has already named ours, because then
    // it was replaced. Before that it may be an old report, and is borne for the grace time.
    const hasEnded = isOurs ? status.state === "idle" : isSeenByHost || now() - startedAt > PREVIEW_START_GRACE_MS;
    if (isOurs) isSeenByHost = true;
    if (!hasEnded) return;
    // No stop is sent, since it could end a preview that somebody else has started.
    isStarted = false;
    publish(IDLE_FILE_PREVIEW_STATE);
  }

  const isActiveFor = ({ key }: FilePreviewTarget) => snapshot.playingKey === key && isFilePreviewActive(snapshot);

  return {
    getSnapshot: () => snapshot,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Follows what the user looks at. */
    select(target: FilePreviewTarget | null, autoPreview: boolean): void {
      // Comes first in all cases, so going back to the file that is playing also cancels a start
      // planned for another row.
      clearTimeout(autoPreviewTimer);
      if (!target) {
        if (snapshot.state !== "idle" || isStarted) stop();
      } else if (isActiveFor(target)) {
        return;
      } else if (autoPreview) {
        // What is playing goes on during the delay and is only given up when the new start begins.
        autoPreviewTimer = setTimeout(() => start(target), AUTO_PREVIEW_DELAY_MS);
      } else if (snapshot.state !== "idle" && snapshot.playingKey !== target.key) {
        stop();
      }
    },
    toggle: (target: FilePreviewTarget): void => (isActiveFor(target) ? stop() : void start(target)),
    stop,
    setGain: (gain: number): void => void client.setGain(gain),
    observe,
  };
}
