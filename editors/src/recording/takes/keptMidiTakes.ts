// Notes that aren't in their project yet. They lie where a page that comes later finds them.
import { pageLogger } from "@corvane/page/log";
import { forgetText, keepText, listKeptTexts } from "@corvane/page/store";
import { z } from "zod";
import type { MidiTakeNote } from "./takeNotes.ts";

export interface KeptMidiTake {
  readonly version: 1;
  readonly id: string;
  readonly projectId: string;
  readonly trackId: string;
  readonly clipId: string | null;
  readonly startBeat: number;
  readonly notes: readonly MidiTakeNote[];
}

const PREFIX = "ravo.midiTake:";

const beats = z.number().min(0);
const keptTake = z.object({
  version: z.literal(1),
  id: z.string().min(1),
  projectId: z.string(),
  trackId: z.string(),
  clipId: z.string().nullable(),
  startBeat: beats,
  notes: z.array(
    z.object({
      pitch: z.int().min(0).max(127),
      startBeats: beats,
      durationBeats: z.number().positive(),
      velocity: z.int().min(1).max(127),
    }),
  ),
});

export function keepMidiTake({ version, id, projectId, trackId, clipId, startBeat, notes }: KeptMidiTake): void {
  const take = { version, id, projectId, trackId, clipId, startBeat, notes };
  try {
    keepText(PREFIX + id, JSON.stringify(take));
  } catch (error) {
    pageLogger.warn("[recording] The running take can't be kept for the case of a crash", error);
  }
}

export function forgetMidiTake(id: string): void {
  try {
    forgetText(PREFIX + id);
  } catch (error) {
    pageLogger.warn("[recording] A take that has been saved can't be forgotten", error);
  }
}

export function listKeptMidiTakes(projectId: string): readonly KeptMidiTake[] {
  try {
    return listKeptTexts(PREFIX)
      .flatMap((text) => readTake(text) ?? [])
      .filter((take) => take.projectId === projectId);
  } catch (error) {
    pageLogger.warn("[recording] Takes that were kept can't be read", error);
    return [];
  }
}

function readTake(text: string): KeptMidiTake | null {
  try {
    return keptTake.parse(JSON.parse(text));
  } catch (error) {
    pageLogger.warn("[recording] A kept take is damaged", error);
    return null;
  }
}
