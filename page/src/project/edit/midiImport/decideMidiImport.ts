// What the user has to be asked about a MIDI file, and what holds for the rest.

import type { MachinePreferences } from "@corvane/agent";
import { parseRavoScript } from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";
import { type ClipsView, listTrackClips } from "../../read/selectors/projectMembership.ts";
import type { ImportTiming } from "../importing/importTiming.ts";

export type MidiImportDestinationPreference = MachinePreferences["midi_import_destination"];
export type MidiImportSplitPreference = MachinePreferences["midi_import_split"];

export interface MidiImportDecision {
  readonly destination: "overwrite" | "new-track";
  /** The project takes over the file's tempo and time signature. */
  readonly applyFileTiming: boolean;
  /** Each part becomes a track. */
  readonly split: boolean;
}

/** What to ask, and the decision where nothing is asked. */
export interface MidiImportPrompt extends MidiImportDecision {
  readonly askDestination: boolean;
  readonly askTiming: boolean;
  readonly askSplit: boolean;
}

export interface MidiImportFacts {
  readonly selectedTrack: { readonly id: string; readonly isAudio: boolean; readonly hasContent: boolean } | null;
  readonly preference: MidiImportDestinationPreference;
  readonly splitPreference: MidiImportSplitPreference;
  readonly partCount: number;
  readonly timing: { readonly ask: boolean; readonly apply: boolean };
}

export function decideMidiImportPrompt(facts: MidiImportFacts): MidiImportPrompt {
  const { selectedTrack, preference, splitPreference, partCount, timing } = facts;
  const track = selectedTrack?.isAudio ? null : selectedTrack;
  const hasParts = partCount > 1;
  return {
    askDestination: Boolean(track?.hasContent) && preference === "ask",
    destination: track && (!track.hasContent || preference === "overwrite") ? "overwrite" : "new-track",
    askSplit: hasParts && splitPreference === "ask",
    split: hasParts && splitPreference !== "merge",
    askTiming: timing.ask,
    applyFileTiming: timing.apply,
  };
}

/** An empty project takes over the file's timing; one with music is asked about it. */
export function decideMidiImportTiming({
  fileTiming,
  projectTiming,
  projectHasContent,
}: {
  readonly fileTiming: ImportTiming;
  readonly projectTiming: ImportTiming;
  readonly projectHasContent: boolean;
}): MidiImportFacts["timing"] {
  const differs = fileTiming.tempo !== projectTiming.tempo || fileTiming.timeSignature !== projectTiming.timeSignature;
  return { ask: differs && projectHasContent, apply: differs && !projectHasContent };
}

/** Whether anything on the track could be heard. */
export const trackHasContent = (view: ClipsView, trackId: string): boolean =>
  listTrackClips(view, trackId).some(clipHasContent);

function clipHasContent({ asset, ravoscript }: ClipRecord): boolean {
  if (asset) return true;
  const { notes, chords } = parseRavoScript(ravoscript);
  return chords.length > 0 || notes.some(({ type }) => type === "note");
}
