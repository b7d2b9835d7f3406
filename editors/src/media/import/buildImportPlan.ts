import type { AudioImportResult } from "@corvane/agent";
import { type MidiFileImport, resolveMeter } from "@corvane/midi-shared";
import {
  type ImportBasis,
  type ImportContent,
  importedClipLengthBeats,
  importedContentName,
  resolveImportTiming,
  type TracksAndClipsPlan,
} from "@corvane/page/project/edit";
import { importedTrackBaseName, midiImportLayout, midiImportTrackParts } from "@corvane/page/project/read";
import type { MidiImportOptions } from "./decideMidiImportOptions.ts";
import type { ImportFile } from "./importFiles.ts";
import { resolveImportTarget } from "./importTargets.ts";
import { type ImportLayout, type ImportTarget, planImportPlacements } from "./planImportPlacements.ts";

/** A file that has been read, or brought into the project. */
export type ReadImportFile =
  | { readonly kind: "midi"; readonly file: ImportFile; readonly midi: MidiFileImport }
  | { readonly kind: "audio"; readonly file: ImportFile; readonly asset: AudioImportResult };

/** Works out the tracks and clips for the project as the import finds it. */
export function buildImportPlan(
  basis: ImportBasis,
  files: readonly ReadImportFile[],
  target: ImportTarget,
  { split, timing }: MidiImportOptions,
  layout: ImportLayout,
): TracksAndClipsPlan {
  const context = resolveImportTiming(basis, timing);
  const contents = files.map((file) => contentsOf(file, split));
  const planned = files.map(({ kind }, index) => ({
    key: String(index),
    kind,
    partLengths: contents[index]!.map((content) => importedClipLengthBeats(content, context)),
  }));
  const { insertAfterTrackId, newTracks, placements } = planImportPlacements(
    planned,
    resolveImportTarget(basis, target),
    layout,
  );
  const clips = placements.map(({ fileKey, part, track, startBeat }) => ({
    track,
    startBeat,
    content: contents[Number(fileKey)]![part]!,
  }));
  return {
    timing,
    insertAfterTrackId,
    newTracks: newTracks.map(({ key, trackKind }) => {
      const { content } = clips.find(({ track }) => track.kind === "new" && track.key === key)!;
      return { key, trackKind, name: importedContentName(content) };
    }),
    clips,
  };
}

function contentsOf(read: ReadImportFile, split: boolean): readonly ImportContent[] {
  if (read.kind === "audio") return [{ kind: "audio", asset: read.asset }];
  const { midi, file } = read;
  const layout = midiImportLayout(midi, split && midi.tracks.length > 1);
  const encodedMeter = resolveMeter(midi.timeSignature);
  return midiImportTrackParts(layout, importedTrackBaseName(file.name)).map((part) => ({
    kind: "midi",
    ...part,
    encodedMeter,
  }));
}
