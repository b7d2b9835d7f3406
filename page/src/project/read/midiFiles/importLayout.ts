import type { MidiFileImport } from "@corvane/midi-shared";

/** A MIDI file as one part for each of its tracks, or as one part for all. */
export type MidiImportLayout =
  | { readonly layout: "split"; readonly parts: readonly (MidiImportPart & { readonly index: number })[] }
  | { readonly layout: "merge"; readonly ravoscript: string };

/** What becomes a track of the project. */
export interface MidiImportPart {
  readonly name: string;
  readonly ravoscript: string;
}

export function midiImportLayout(
  { tracks, merged }: Pick<MidiFileImport, "tracks" | "merged">,
  isSplit: boolean,
): MidiImportLayout {
  if (!isSplit) return { layout: "merge", ravoscript: merged.ravoscript };
  const parts = tracks.map(({ name, ravoscript }, index) => ({ index: index + 1, name, ravoscript }));
  return { layout: "split", parts };
}

export const midiImportTrackParts = (layout: MidiImportLayout, baseName: string): readonly MidiImportPart[] =>
  layout.layout === "merge"
    ? [{ name: baseName, ravoscript: layout.ravoscript }]
    : layout.parts.map(({ index, name, ravoscript }) => ({
        name: name.trim() || `${baseName} – Part ${index}`,
        ravoscript,
      }));

/** As in "120 BPM, 4/4". */
export const formatProjectTiming = ({
  tempo,
  timeSignature,
}: {
  readonly tempo: number;
  readonly timeSignature: string;
}): string => `${tempo} BPM, ${timeSignature}`;
