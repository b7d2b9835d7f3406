/*
 * Turns what was read from a MIDI file into the parts that become tracks. A layout is chosen
 * first, split or merged, and the parts are then built from it with a base name; the timing text
 * is independent of both.
 */
import type { MidiFileImport, MidiPartSound } from "@corvane/midi-shared";

/** A MIDI file as one part for each of its tracks, or as one part for all. */
export type MidiImportLayout =
  | { readonly layout: "split"; readonly parts: readonly (MidiImportPart & { readonly index: number })[] }
  | { readonly layout: "merge"; readonly parts: readonly MidiPartSound[]; readonly ravoscript: string };

/** What becomes a track of the project. */
interface MidiImportPart extends MidiPartSound {
  readonly name: string;
  readonly ravoscript: string;
}

export function midiImportLayout(
  { tracks, merged }: Pick<MidiFileImport, "tracks" | "merged">,
  isSplit: boolean,
): MidiImportLayout {
  if (!isSplit) return { layout: "merge", parts: tracks, ravoscript: merged.ravoscript };
  // Counts from 1 because the number shows in names: a second track without a name becomes "Song –
  // Part 2".
  return { layout: "split", parts: tracks.map((track, index) => ({ ...track, index: index + 1 })) };
}

export const midiImportTrackParts = (layout: MidiImportLayout, baseName: string): readonly MidiImportPart[] =>
  layout.layout === "merge"
    ? [{ name: baseName, ravoscript: layout.ravoscript, ...soundOfAll(layout.parts) }]
    : layout.parts.map(({ index, name, ravoscript, instrument, percussion }) => ({
        name: name.trim() || `${baseName} – Part ${index}`,
        ravoscript,
        instrument,
        percussion,
      }));

/** Drums can't play a melody. */
function soundOfAll(parts: readonly MidiPartSound[]): MidiPartSound {
  // The first part that isn't percussion decides, so drums before a flute give the flute. If all
  // are drums, the first one does; without parts, the instrument is empty and percussion false.
  const { instrument = "", percussion = false } = parts.find((part) => !part.percussion) ?? parts[0] ?? {};
  return { instrument, percussion };
}

/** As in "120 BPM, 4/4". */
export const formatProjectTiming = ({
  tempo,
  timeSignature,
}: {
  readonly tempo: number;
  readonly timeSignature: string;
}): string => `${tempo} BPM, ${timeSignature}`;
