/*
 * Turns files that have been read into a plan of new tracks and clips, and leaves carrying it out
 * to the caller. The timing comes first, because clip lengths and the start of the bar depend on
 * it; then the place is settled, and each placement is matched with its content again. For MIDI
 * files, midiContentsOf prepares that content beforehand, together with the devices that are to
 * play it.
 */
import type { AudioImportResult } from "@corvane/agent";
import { type MidiPartSound, resolveMeter } from "@corvane/midi-shared";
import {
  findFreeClipStart,
  type ImportBasis,
  type ImportContent,
  type ImportTiming,
  importedClipLengthBeats,
  importedContentName,
  lastImportedBelow,
  type MidiContent,
  resolveImportTiming,
  type TracksAndClipsPlan,
} from "@corvane/page/project/edit";
import { importedTrackBaseName, midiImportLayout, midiImportTrackParts } from "@corvane/page/project/read";
import { chooseDevices } from "./chooseDevices.ts";
import type { MidiImportOptions, ReadMidiFile } from "./decideMidiImportOptions.ts";
import { resolveImportTarget } from "./importTargets.ts";
import {
  type ImportLayout,
  type ImportTarget,
  type PlannedFile,
  planImportPlacements,
} from "./planImportPlacements.ts";

type ReadMidiPart = MidiContent & MidiPartSound;

/** A file that has been read, or brought into the project. */
export type ReadImportFile =
  | { readonly kind: "midi"; readonly parts: readonly ReadMidiPart[] }
  | { readonly kind: "audio"; readonly asset: AudioImportResult };

/** Works out the tracks and clips for the project as the import finds it. */
export function buildImportPlan(
  basis: ImportBasis,
  files: readonly ReadImportFile[],
  target: ImportTarget,
  { timing }: Pick<MidiImportOptions, "timing">,
  layout: ImportLayout,
): TracksAndClipsPlan {
  const context = resolveImportTiming(basis, timing);
  const contents = files.map((file): readonly ImportContent[] =>
    file.kind === "midi" ? file.parts : [{ kind: "audio", asset: file.asset }],
  );
  // The key is the file's index as text. The clips below turn it back into a number to find their
  // content, so contents and planned must keep the order of files.
  const planned = files.map(({ kind }, index) => ({
    key: String(index),
    kind,
    partLengths: contents[index]!.map((content) => importedClipLengthBeats(content, context)),
  }));
  // The bar is settled before room is looked for, so that the search starts from a beat in the
  // meter that the project will have.
  const found = atShownBar(basis, resolveImportTarget(basis, target), context);
  // A file may have no more than a tempo to give.
  const hasContent = contents.flat().some((content) => content.kind === "audio" || content.ravoscript.trim() !== "");
  // Without findRoom, files with content stay at the beat that was pointed at.
  const place = layout.findRoom || !hasContent ? whereRoomIs(basis, planned, found) : found;
  const { insertAfterTrackId, newTracks, placements } = planImportPlacements(planned, place, layout);
  const clips = placements.map(({ fileKey, part, track, startBeat }) => ({
    track,
    startBeat,
    content: contents[Number(fileKey)]![part]!,
  }));
  return {
    timing,
    insertAfterTrackId: layout.findRoom ? lastImportedBelow(basis, insertAfterTrackId) : insertAfterTrackId,
    newTracks: newTracks.map(({ key, trackKind }) => {
      // The first clip listed for a new track gives it its name and device. Each new track must
      // therefore have a clip: without one, find returns undefined and this line throws.
      const { content } = clips.find(({ track }) => track.kind === "new" && track.key === key)!;
      const device = content.kind === "midi" ? content.device : undefined;
      return { key, trackKind, name: importedContentName(content), device };
    }),
    clips,
  };
}

/** Where the project takes over the file's meter, the bar that was pointed at begins at another beat. */
function atShownBar(basis: ImportBasis, target: ImportTarget, { timeSignature }: ImportTiming): ImportTarget {
  const { absoluteUnitsPerBar: shownBar } = resolveMeter(resolveImportTiming(basis).timeSignature);
  const { absoluteUnitsPerBar: newBar } = resolveMeter(timeSignature);
  // With bars of 4 beats that become bars of 3, beat 9 lies 1 beat into the bar that starts at 8.
  // In a project with clips, 8 / 3 is rounded up to bar 3, which starts at 9, and the result is
  // 10. In an empty one the bar keeps its count of 2, which gives 6 + 1 = 7.
  const shownStart = Math.floor(target.startBeat / shownBar) * shownBar;
  // The clips that are there stay at their beats: the first bar that begins behind those before the place.
  const bar = basis.clips.size > 0 ? Math.ceil(shownStart / newBar) : shownStart / shownBar;
  return { ...target, startBeat: target.startBeat - shownStart + bar * newBar };
}

function whereRoomIs({ clips }: ImportBasis, files: readonly PlannedFile[], target: ImportTarget): ImportTarget {
  if (target.kind === "newTrack") return target;
  // Only files of the track's kind count towards the length. They are taken to lie one behind the
  // other, each as long as its longest part: parts of 4 and 8 beats and a second file of 6 need
  // 14.
  const onTrack = files.filter(({ kind }) => kind === target.trackKind);
  const startBeat = findFreeClipStart({
    preferredStartBeat: target.startBeat,
    lengthBeats: onTrack.reduce((length, { partLengths }) => length + Math.max(0, ...partLengths), 0),
    existingClips: [...clips.values()].filter(({ trackId }) => trackId === target.trackId),
  });
  return { ...target, startBeat };
}

/** What becomes clips of a MIDI file, with what is to play them. */
export async function midiContentsOf(
  { name, midi }: ReadMidiFile,
  split: boolean,
  onStandIn: (lacking: string) => void,
): Promise<readonly ReadMidiPart[]> {
  const layout = midiImportLayout(midi, split && midi.tracks.length > 1);
  const encodedMeter = resolveMeter(midi.timeSignature);
  const parts = midiImportTrackParts(layout, importedTrackBaseName(name));
  // The devices come back in the order of the parts, so the index joins them below.
  const devices = await chooseDevices(parts, { onStandIn });
  return parts.map((part, index) => ({
    ...part,
    kind: "midi",
    encodedMeter,
    device: devices[index],
  }));
}
