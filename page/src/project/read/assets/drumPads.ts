/*
 * Turns an instrument's pads, stored under their note numbers as text, into a list ordered by
 * pitch, and derives from that list a text that tells one set of samples from another.
 */
import type { TrackInstrumentSettings } from "@corvane/project-ops";
import type { TrackDrumPad } from "@corvane/sound-catalog";
import { MIDI_NOTE_MAX, MIDI_NOTE_MIN } from "../notes/projectScript.ts";

export interface DrumPad extends TrackDrumPad {
  readonly midiNote: number;
}

/** From the lowest note to the highest. */
export function listDrumPads(source: Pick<TrackInstrumentSettings, "drumPads"> | null | undefined): readonly DrumPad[] {
  return Object.entries(source?.drumPads ?? {})
    .flatMap(([note, pad]) => {
      // Number alone would take "" for 0 and "1e1" for 10, so only digits pass. NaN fails both
      // comparisons below, which drops the entry.
      const midiNote = /^\d+$/.test(note) ? Number(note) : Number.NaN;
      const isNote = midiNote >= MIDI_NOTE_MIN && midiNote <= MIDI_NOTE_MAX;
      return isNote && pad ? [{ midiNote, asset: pad.asset, label: pad.label }] : [];
    })
    .sort((a, b) => a.midiNote - b.midiNote);
}

/** Another text when the kit plays other samples: `"36:kick-01:<hash>|38:snare-02:<hash>"`. */
export const drumPadSignature = (source: Parameters<typeof listDrumPads>[0]): string =>
  listDrumPads(source)
    .map(({ midiNote, asset }) => [midiNote, asset.assetId, asset.contentHash].join(":"))
    .join("|");
