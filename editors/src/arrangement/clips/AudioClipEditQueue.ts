import { holdWindow } from "@corvane/page/desktop";
import { heldKey } from "@corvane/page/keyboard";
import {
  type HistoryGesture,
  type HistoryPlace,
  isNewestGesture,
  postHistoryNotice,
  reserveHistoryPlace,
} from "@corvane/page/project/core";
import { isRestoringHistory } from "@corvane/page/project/edit";
import type { ClipRecord, ProjectOperation } from "@corvane/project-ops";
import { beginValueGesture } from "../../automation/index.ts";
import { type ClipEditFields, isSameStretch, validateAudioClipEdit } from "./audioClipEdit.ts";

/** Works an edit out from the clip as it then is. */
export type AudioClipEdit = (clip: ClipRecord) => readonly ProjectOperation[];

interface AudioClipEditOptions {
  /** Makes room for the clip where it is to lie. */
  readonly overwrite?: boolean;
}

interface AudioClipEditPorts {
  readonly readClips: () => ReadonlyMap<string, ClipRecord>;
  /** Ends when the change is accepted. */
  readonly updateClip: (
    clipId: string,
    fields: ClipEditFields,
    options: AudioClipEditOptions & { readonly gesture?: HistoryGesture },
  ) => Promise<unknown>;
}

interface PendingEdits {
  /** The clip after every edit that waits. */
  readonly projectedClip: ClipRecord;
  readonly tail: Promise<void>;
}

/** Edits that wait for an earlier one of their clip, the oldest first. */
const waiting = new Set<() => void>();

/**
 * For when their project is left, or the page may be gone: nobody could read their clips afterwards. The store takes them in
 * the same order.
 */
export function runWaitingAudioClipEdits(): void {
  for (const start of waiting) start();
}

const ENDED_CROSSFADE =
  "This has also ended a crossfade with the recording beside it. To have it back, undo, or set it again.";

/**
 * Another stretch of its source ends a clip's crossfade into the next one, and the one into it where too little is hidden
 * there by now. It may lie out of sight when that edge stays.
 */
function endsFarCrossfade(clip: ClipRecord, edit: ClipEditFields, isFadeInGone: boolean): boolean {
  if (!edit.audioState || isSameStretch(clip.audioState, edit.audioState)) return false;
  const { startBeat = clip.startBeat, lengthBeats = clip.lengthBeats } = edit;
  const isEndKept = Math.abs(startBeat + lengthBeats - clip.startBeat - clip.lengthBeats) < 1e-6;
  const hasEnded = clip.audioState?.crossfadeToNext !== undefined && !edit.audioState.crossfadeToNext;
  return (isEndKept && hasEnded) || (isFadeInGone && startBeat === clip.startBeat);
}

/** Runs the edits of each clip one after the other, so that none collides with the one before it. */
export class AudioClipEditQueue {
  private readonly ports: AudioClipEditPorts;
  private readonly pending = new Map<string, PendingEdits>();

  constructor(ports: AudioClipEditPorts) {
    this.ports = ports;
  }

  async enqueue(clipId: string, edit: AudioClipEdit, options?: AudioClipEditOptions): Promise<void> {
    const before = this.pending.get(clipId);
    const base = before?.projectedClip ?? this.requireClip(clipId);
    const { version, ...fields } = validateAudioClipEdit(clipId, edit(base));

    const place = takeHistoryPlace(before !== undefined);
    const run = async () => {
      const clip = this.requireClip(clipId);
      const current = { ...validateAudioClipEdit(clipId, edit(clip)), version: clip.version };
      const wasFadedInto = this.isFadedInto(clipId);
      await this.ports.updateClip(clipId, current, { ...options, gesture: place?.gesture });
      const isThere = this.ports.readClips().has(clipId);
      if (isThere && endsFarCrossfade(clip, current, wasFadedInto && !this.isFadedInto(clipId))) {
        postHistoryNotice({ type: "info", message: ENDED_CROSSFADE });
      }
    };
    const tail = (before ? runAfter(before.tail, run) : run()).finally(place?.release);
    const entry = { projectedClip: { ...base, ...fields }, tail };
    this.pending.set(clipId, entry);
    const release = holdWindow("edit");
    try {
      await tail;
    } finally {
      release();
      if (this.pending.get(clipId) === entry) this.pending.delete(clipId);
    }
  }

  private isFadedInto(clipId: string): boolean {
    const clips = this.ports.readClips().values();
    return clips.some(({ audioState }) => audioState?.crossfadeToNext?.nextClipId === clipId);
  }

  private requireClip(clipId: string): ClipRecord {
    const clip = this.ports.readClips().get(clipId);
    if (!clip) throw new Error(`Clip not found: ${clipId}`);
    return clip;
  }
}

/**
 * What the repeats of a held key do is undone as one. What is done while an edit waits comes after it, and can be undone
 * without it. An undo that was pressed before isn't for it.
 */
function takeHistoryPlace(isWaiting: boolean): HistoryPlace | null {
  const gesture = heldKey() && beginValueGesture("arrangement");
  gesture?.seal();
  if (gesture && (!isWaiting || isNewestGesture(gesture))) return { gesture, release: gesture.reserve() };
  return isWaiting && !isRestoringHistory() ? reserveHistoryPlace("arrangement") : null;
}

function runAfter(earlier: Promise<void>, run: () => Promise<void>): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const start = () => {
    if (waiting.delete(start)) resolve(run());
  };
  waiting.add(start);
  earlier.then(start, start);
  return promise;
}
