/*
 * Builds edits of several operations each from a project snapshot. Each function picks its target
 * with `which`, takes ids for new things from `newId`, and returns a list to be applied in order,
 * since later operations name clips or tracks that earlier ones create. Nothing is applied here,
 * and an empty list means that the snapshot has no fitting target.
 */
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";

type Batch = (snapshot: EngineProjectSnapshot, which: number, newId: () => string) => readonly ProjectOperation[];

/** What the agent does in one edit, each operation on what the ones before it have made. */
export const AGENT_BATCHES: readonly Batch[] = [
  function cutPieceOut({ clips }, which, newId) {
    // With no clips the remainder is NaN, so `clip` is undefined and the batch is empty.
    const clip = clips[which % clips.length];
    if (!clip || clip.lengthBeats < 1) return [];
    const [piece, rest] = [newId(), newId()];
    // Both beats are reckoned from the clip as it was before the splits. For a clip at beat 8 that
    // is 4 long they are 9 and 11, so the second split falls inside the piece that the first one
    // made.
    const beat = (part: number) => clip.startBeat + clip.lengthBeats * part;
    return [
      { type: "clip.split", clipId: clip.id, splitBeat: beat(0.25), createdClipId: piece },
      { type: "clip.split", clipId: piece, splitBeat: beat(0.75), createdClipId: rest },
      { type: "clip.delete", clipId: piece },
    ];
  },

  function movePieceAway({ clips }, which, newId) {
    const clip = clips[which % clips.length];
    if (!clip || clip.lengthBeats < 1) return [];
    const piece = newId();
    return [
      { type: "clip.split", clipId: clip.id, splitBeat: clip.startBeat + clip.lengthBeats / 2, createdClipId: piece },
      { type: "clip.move", clipId: piece, startBeat: 40 + which * 10 },
    ];
  },

  function rearrange({ clips }, which, newId) {
    // With a single clip both indexes are 0, and the check for the same clip below ends the batch.
    const [clip, other] = [clips[which % clips.length], clips[(which + 1) % clips.length]];
    if (!clip || !other || clip === other || clip.lengthBeats < 1) return [];
    const piece = newId();
    return [
      { type: "clip.split", clipId: clip.id, splitBeat: clip.startBeat + clip.lengthBeats / 2, createdClipId: piece },
      { type: "clip.move", clipId: piece, startBeat: 40 + which * 10 },
      { type: "clip.update", clipId: other.id, patch: { name: "Verse" } },
    ];
  },

  function regroupTrack({ tracks, clips }, which, newId) {
    const track = tracks[which % tracks.length];
    if (!track) return [];
    const trackId = newId();
    const { trackKind = "midi" } = track;
    // The new track has to exist before clips are transferred to it, and the old one is deleted
    // last, once its clips have left it. That happens for an odd `which`; for an even one the old
    // track stays, without those clips.
    return [
      { type: "track.create", track: { id: trackId, name: `Group ${trackId.slice(-6)}`, trackKind } },
      ...clips
        .filter((clip) => clip.trackId === track.id)
        .map(({ id }) => ({ type: "clip.transfer", clipId: id, trackId }) as const),
      ...(which % 2 ? [{ type: "track.delete", trackId: track.id } as const] : []),
    ];
  },

  function copyClipAway({ clips }, which, newId) {
    const clip = clips[which % clips.length];
    if (!clip) return [];
    // The copy comes first because it needs its source. With `which` 2 it starts at beat 76.
    return [
      { type: "clip.duplicate", sourceClipId: clip.id, newClipId: newId(), startBeat: 60 + which * 8 },
      { type: "clip.delete", clipId: clip.id },
    ];
  },
];
