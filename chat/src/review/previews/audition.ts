/*
 * Keeps track of the one thing being listened to in the changes panel, and works out which notes
 * to play and for how long. An audition goes from preparing to playing and then back to null, and
 * each step must carry the key and request id of the one under way. Notes come from the performed
 * view of the lanes and are shifted so that the preview begins at beat 0.
 */
import { type NoteValues, toTimelineNotes } from "@corvane/page/project/read";
import type { NotesByTrack, PlaybackNote } from "@corvane/playback/host";
import type { PreviewLane } from "./arrangementPreview.ts";
import { previewRangeBeats } from "./previewScale.ts";

interface AuditionRequest {
  /** What is listened to: one side of a clip, or of the arrangement preview. */
  readonly key: string;
  /**
   * Tells apart two requests for the same key, so that a late answer to the first can't touch the
   * second.
   */
  readonly requestId: number;
}

/** The one audition of the changes panel, or none. */
export type AuditionState = (AuditionRequest & { readonly status: "preparing" | "playing" }) | null;

type AuditionAction =
  ({ readonly type: "startPreparing" | "startPlaying" | "complete" } & AuditionRequest) | { readonly type: "stop" };

export type AuditionStatus = NonNullable<AuditionState>["status"] | null;

export const ARRANGEMENT_AUDITION_KEYS = { old: "arrangement:old", new: "arrangement:new" } as const;

/**
 * A new preparation replaces whatever was going on, and a stop needs no key. Both work from any
 * state.
 */
export function auditionReducer(state: AuditionState, action: AuditionAction): AuditionState {
  if (action.type === "stop") return null;
  const { type, key, requestId } = action;
  if (type === "startPreparing") return { key, requestId, status: "preparing" };
  // What an older request still has to say is of no interest.
  if (state?.key !== key || state.requestId !== requestId) return state;
  // The state can't be null here, since a null one has failed the comparison of keys above.
  return type === "complete" ? null : { ...state, status: "playing" };
}

export const auditionStatusFor = (state: AuditionState, key: string): AuditionStatus =>
  state?.key === key ? state.status : null;

/** Counted from the beginning of the preview. */
export function laneAuditionNotes(lanes: readonly PreviewLane[], timeStart: number): NotesByTrack {
  const notesByTrack: Record<string, readonly PlaybackNote[]> = {};
  for (const { trackId, clips } of lanes) {
    // A track without notes gets no entry. The entry is assigned, not added to, which relies on
    // one lane per track.
    const notes = clips
      .flatMap(({ performed }) => toTimelineNotes(performed))
      .map((note) => ({ ...note, startBeats: note.startBeats - timeStart }));
    if (notes.length > 0) notesByTrack[trackId] = notes;
  }
  return notesByTrack;
}

export function arrangementAuditionLength(
  lanes: readonly PreviewLane[],
  timeStart: number,
  timeEnd: number,
  fallbackBeats: number,
): number {
  // These ends are already relative to timeStart, so they compare directly with the length of the
  // range. For a range of 8 to 16, a note at 15 lasting 3 ends at 10, and the audition lasts 10
  // beats instead of 8.
  const end = latestEnd(Object.values(laneAuditionNotes(lanes, timeStart)).flat());
  return Math.max(previewRangeBeats(timeStart, timeEnd), end > 0 ? end : fallbackBeats);
}

/**
 * The end of the last note decides, even when the clip is longer. A length that is missing, zero,
 * negative or not finite gives way to the fallback.
 */
export function clipAuditionLength(
  notes: readonly NoteValues[],
  lengthBeats: number | null | undefined,
  fallbackBeats: number,
): number {
  const end = latestEnd(notes);
  if (end > 0) return end;
  return lengthBeats && Number.isFinite(lengthBeats) && lengthBeats > 0 ? lengthBeats : fallbackBeats;
}

/**
 * Starts from 0, so the callers read 0 as having nothing to play.
 */
const latestEnd = (notes: readonly NoteValues[]): number =>
  notes.reduce((latest, { startBeats, durationBeats }) => Math.max(latest, startBeats + durationBeats), 0);
