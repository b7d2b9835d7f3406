// Notes that aren't in their project yet. They lie where a page that comes later finds them.
import { createKeptRecords } from "@corvane/page/store";
import { z } from "zod";
import type { MidiTakeNote } from "./takeNotes.ts";

export interface KeptMidiTake {
  readonly version: 1;
  /**
   * Stays the same for the whole take: createMidiTake hands over the growing list of notes under
   * it about once a second.
   */
  readonly id: string;
  readonly projectId: string;
  readonly trackId: string;
  readonly clipId: string | null;
  readonly startBeat: number;
  readonly notes: readonly MidiTakeNote[];
}

const beats = z.number().min(0);
/**
 * A note's struckMs, loop and heldBeats aren't listed, and z.object drops unknown keys from what
 * it parses.
 */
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

const keptTakes = createKeptRecords<KeptMidiTake>({
  prefix: "ravo.midiTake:",
  schema: keptTake,
  name: "recorded notes",
});

/**
 * Picks the fields one by one, since a FinishedMidiTake fits this type too and would bring its
 * opening and assembly along, which don't belong in the record.
 */
export const keepMidiTake = ({ version, id, projectId, trackId, clipId, startBeat, notes }: KeptMidiTake): void =>
  keptTakes.keep(id, { version, id, projectId, trackId, clipId, startBeat, notes });

export const outlastsStudio = keptTakes.outlastsPage;
export const forgetMidiTake = keptTakes.forget;
export const listKeptMidiTakes = keptTakes.list;
