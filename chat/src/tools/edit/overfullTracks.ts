import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { getClipProjectedNotes, midiClipWindow, performedClipNotes } from "@corvane/page/project/read";
import { tooManyNotes } from "@corvane/playback/plans";
import type { ClipRecord, EngineProjectSnapshot } from "@corvane/project-ops";

/** What an edit has given more notes than one track can play. The whole song is silent then, so the agent has to know. */
export function overfullTracks({ affected }: ProjectMutationReceipt, after: EngineProjectSnapshot): string[] {
  const { tracks, clips, project } = after;
  const changed = new Set(affected.clipIds);
  const trackIds = new Set(clips.flatMap(({ id, trackId }) => (changed.has(id) ? trackId : [])));
  return tracks.flatMap(({ id, name }) => {
    if (!trackIds.has(id)) return [];
    const own = clips.filter(({ trackId }) => trackId === id);
    const lineCount = sum(own, ({ ravoscript }) => ravoscript.split("\n").length);
    // A note is a line at least: most tracks needn't be read for this.
    if (!tooManyNotes(name, lineCount)) return [];
    const noteCount = sum(own, (clip) => countPlayedNotes(clip, project.timeSignature ?? "4/4"));
    return tooManyNotes(name, noteCount) ?? [];
  });
}

export const countPlayedNotes = (clip: ClipRecord, meter: string): number =>
  performedClipNotes(midiClipWindow(clip), getClipProjectedNotes(clip.id, clip.ravoscript, meter)).notes.length;

/** Those that begin before the clip's part of its text. What is played a little early belongs to that part. */
export function countHeldNotes(clip: ClipRecord, meter: string): number {
  const isHeld = ({ startBeats }: { readonly startBeats: number }) => startBeats < clip.contentOffsetBeats - 1 / 8;
  const held = getClipProjectedNotes(clip.id, clip.ravoscript, meter).filter(isHeld);
  return performedClipNotes(midiClipWindow(clip), held).notes.length;
}

const sum = (clips: readonly ClipRecord[], count: (clip: ClipRecord) => number): number =>
  clips.reduce((total, clip) => total + count(clip), 0);
