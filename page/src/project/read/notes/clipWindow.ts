// A clip is a window over its content: which part of it shows, and where that stands on the timeline.

import {
  type AudioClipStateV1,
  type ClipRecord,
  finiteOr,
  migrateLegacyAudioClipState,
  type ProjectTempo,
} from "@corvane/project-ops";
import type { NoteValues } from "../projectedNote.ts";

export interface MidiClipWindow {
  readonly kind: "midi";
  readonly startBeat: number;
  readonly lengthBeats: number;
  /** The beat of the clip's notes with which the window begins. */
  readonly contentOffsetBeats: number;
}

interface AudioClipWindow {
  readonly kind: "audio";
  readonly startBeat: number;
  readonly lengthBeats: number;
  readonly audio: AudioClipStateV1;
  readonly asset: NonNullable<ClipRecord["asset"]>;
  readonly tempo: number;
}

export type ClipWindow = MidiClipWindow | AudioClipWindow;

export interface BeatSpan {
  readonly startBeats: number;
  readonly endBeats: number;
}

type ClipPlace = Pick<ClipRecord, "startBeat" | "lengthBeats">;
type MidiClipPlace = ClipPlace & Pick<ClipRecord, "contentOffsetBeats">;

export const midiClipWindow = ({ startBeat, lengthBeats, contentOffsetBeats }: MidiClipPlace): MidiClipWindow => ({
  kind: "midi",
  startBeat: finiteOr(startBeat, 0),
  lengthBeats: Math.max(0, finiteOr(lengthBeats, 0)),
  contentOffsetBeats: Math.max(0, finiteOr(contentOffsetBeats, 0)),
});

/** Null for a clip without a sound. */
export function audioClipWindow(
  clip: MidiClipPlace & Pick<ClipRecord, "asset" | "audioState">,
  projectTempo?: ProjectTempo,
): AudioClipWindow | null {
  const tempo = projectTempo ?? 120;
  const audio = clip.audioState ?? migrateLegacyAudioClipState(clip, tempo);
  if (!clip.asset || !audio) return null;
  const { startBeat, lengthBeats } = midiClipWindow(clip);
  return { kind: "audio", startBeat, lengthBeats, audio, asset: clip.asset, tempo };
}

/** The window that the clip would need to show all of these notes. */
export function midiWindowCoveringNotes(clip: MidiClipPlace, notes: readonly NoteValues[]): MidiClipWindow {
  const window = midiClipWindow(clip);
  const end = notes.reduce((latest, note) => Math.max(latest, note.startBeats + note.durationBeats), 0);
  return { ...window, lengthBeats: Math.max(0, end - window.contentOffsetBeats) };
}

export const timelineToClipBeat = (window: ClipWindow, beat: number): number =>
  beat - window.startBeat + contentStart(window);

export const clipToTimelineBeat = (window: ClipWindow, beat: number): number =>
  beat + window.startBeat - contentStart(window);

/** What lies before the window counts as its beginning. */
export const clipBeatToTimelineBeat = (window: ClipWindow, beat: number): number =>
  clipToTimelineBeat(window, Math.max(beat, contentStart(window)));

export const clipContentSpan = (window: ClipWindow): BeatSpan => ({
  startBeats: contentStart(window),
  endBeats: contentStart(window) + window.lengthBeats,
});

export const clipTimelineSpan = ({ startBeat, lengthBeats }: ClipPlace): BeatSpan => ({
  startBeats: startBeat,
  endBeats: startBeat + lengthBeats,
});

/** A sound's own window is measured in seconds, in its audio state. */
const contentStart = (window: ClipWindow): number => (window.kind === "midi" ? window.contentOffsetBeats : 0);
