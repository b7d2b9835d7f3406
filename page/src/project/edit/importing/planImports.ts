// Where the parts of a MIDI file, or a sound, go.

import type { MeterOrUnits } from "@corvane/midi-shared";
import type { ImportOpsBuilder, NewTrackSpec } from "./ImportOpsBuilder.ts";
import type { ImportBasis } from "./importBasis.ts";
import type { ImportedAudio, MidiContent } from "./importedContent.ts";

interface NewTrackDestination {
  readonly kind: "new-track";
  /** Below what was imported there before, too. */
  readonly belowTrackId?: string | null;
}

interface TrackDestination {
  readonly kind: "into-track";
  readonly trackId: string;
}

type MidiDestination =
  | NewTrackDestination
  | TrackDestination
  /** Takes the place of everything on the track. */
  | { readonly kind: "overwrite"; readonly trackId: string };

export interface MidiPartsImport {
  readonly parts: readonly Pick<MidiContent, "name" | "ravoscript" | "device">[];
  readonly destination: MidiDestination;
  readonly startBeat?: number;
  readonly encodedMeter?: MeterOrUnits;
}

export interface PlacedPart {
  readonly trackId: string;
  readonly trackName: string;
  readonly clipId: string;
  readonly clipName: string;
}

/** One part goes to the track that is asked for, each of the others to a new one below it. */
export function planMidiImport(
  builder: ImportOpsBuilder,
  { parts, destination, startBeat = 0, encodedMeter }: MidiPartsImport,
): readonly PlacedPart[] {
  type Part = (typeof parts)[number];
  const place = (trackId: string, trackName: string, name: string, { ravoscript, device }: Part): PlacedPart => {
    const clip = builder.place(trackId, startBeat, { kind: "midi", name, ravoscript, encodedMeter, device });
    return { trackId, trackName, clipId: clip.clipId, clipName: clip.name };
  };
  const placeOnNewTracks = (each: readonly Part[], belowTrackId: string | null) =>
    addTracksBelow(
      builder,
      each.map(({ name, device }) => ({ trackKind: "midi", name, device })),
      belowTrackId,
    ).map(({ trackId, name }, index) => place(trackId, name, name, each[index]!));

  if (destination.kind === "new-track") {
    return placeOnNewTracks(parts, lastImportedBelow(builder, destination.belowTrackId));
  }
  const [first, ...others] = parts;
  if (!first) throw new Error("No MIDI parts to import");
  const { kind, trackId } = destination;
  if (kind === "into-track") {
    const placed = place(trackId, builder.existingTrackName(trackId), first.name, first);
    return [placed, ...placeOnNewTracks(others, trackId)];
  }
  builder.clearTrack(trackId);
  const trackName = builder.renameTrack(trackId, first.name);
  return [place(trackId, trackName, trackName, first), ...placeOnNewTracks(others, trackId)];
}

interface AudioFileImport {
  readonly asset: ImportedAudio;
  readonly startBeat: number;
  /** Of the new track, if there is to be one. */
  readonly trackName: string;
  readonly destination: NewTrackDestination | TrackDestination;
}

export function planAudioImport(
  builder: ImportOpsBuilder,
  { asset, startBeat, trackName, destination }: AudioFileImport,
): PlacedPart {
  const track =
    destination.kind === "into-track"
      ? { trackId: destination.trackId, name: builder.existingTrackName(destination.trackId) }
      : addTracksBelow(
          builder,
          [{ trackKind: "audio", name: trackName }],
          lastImportedBelow(builder, destination.belowTrackId),
        )[0]!;
  const { clipId, name: clipName } = builder.place(track.trackId, startBeat, { kind: "audio", asset });
  return { trackId: track.trackId, trackName: track.name, clipId, clipName };
}

/** By the tracks that came with files: the one below which the first of them was to go. */
const importedBelow = new Map<string, string>();

export function addTracksBelow(
  builder: ImportOpsBuilder,
  specs: readonly NewTrackSpec[],
  belowTrackId: string | null | undefined,
) {
  const tracks = builder.addTracks(specs, belowTrackId);
  const topId = belowTrackId ?? tracks[0]?.trackId ?? "";
  for (const { trackId } of tracks) importedBelow.set(trackId, importedBelow.get(topId) ?? topId);
  return tracks;
}

/** An import leaves its first track chosen: the next file's would come between that and the others. */
export function lastImportedBelow(
  { trackOrder }: Pick<ImportBasis, "trackOrder">,
  belowTrackId: string | null | undefined,
): string | null {
  let place = trackOrder.indexOf(belowTrackId ?? "");
  if (place < 0) return null;
  const topId = importedBelow.get(trackOrder[place]!) ?? trackOrder[place];
  while (place + 1 < trackOrder.length && importedBelow.get(trackOrder[place + 1]!) === topId) place++;
  return trackOrder[place]!;
}
