import { type InstrumentOfTrack, instrumentBaseId } from "@corvane/page/appState";
import { listDrumPads, trackDeviceKind } from "@corvane/page/project/read";
import { drumKitSamplesOf } from "./drumKits.ts";
import { GENERAL_DRUM_MAP } from "./generalDrumMap.ts";

interface DrumPadEntry {
  readonly midiNote: number;
  readonly label: string;
  /** The user put a sample of their own there. */
  readonly userSample?: true;
}

/** What the track's kit has on its pads, before the user changed any; none unless the track plays drums. */
export function drumKitPadsOfTrack(track: InstrumentOfTrack): readonly DrumPadEntry[] {
  if (trackDeviceKind(track) !== "drums") return [];
  const kit = drumKitSamplesOf(kitIdOf(track));
  return kit.length > 0 ? kit.map(({ midiNote, label }) => ({ midiNote, label })) : GENERAL_DRUM_MAP;
}

/** The same with the user's pads, each in place of the kit's or between its neighbours. */
export function drumPadsOfTrack(track: InstrumentOfTrack): readonly DrumPadEntry[] {
  const kit = drumKitPadsOfTrack(track);
  if (kit.length === 0) return kit;
  return listDrumPads(track.instrumentSource).reduce((pads, { midiNote, label }) => {
    const pad = { midiNote, label, userSample: true as const };
    if (pads.some((each) => each.midiNote === midiNote))
      return pads.map((each) => (each.midiNote === midiNote ? pad : each));
    const next = pads.findIndex((each) => each.midiNote > midiNote);
    return pads.toSpliced(next < 0 ? pads.length : next, 0, pad);
  }, kit);
}

interface DrumKitGroup {
  readonly label: string;
  readonly midiNotes: readonly number[];
}

/** Pads that are called the same belong together: all snares, all hats. Nothing for a track without pads. */
export function drumKitGroups(track: InstrumentOfTrack): readonly DrumKitGroup[] | undefined {
  const groups = Map.groupBy(drumPadsOfTrack(track), ({ label }) => label);
  if (groups.size === 0) return undefined;
  return [...groups].map(([label, pads]) => ({
    label,
    midiNotes: pads.map(({ midiNote }) => midiNote).sort((a, b) => a - b),
  }));
}

export const drumKitsOfTracks = (
  tracks: readonly (InstrumentOfTrack & { readonly id: string; readonly name: string })[],
) =>
  tracks.flatMap((track) => {
    const pads = drumPadsOfTrack(track);
    return pads.length > 0 ? [{ trackId: track.id, trackName: track.name, instrumentId: kitIdOf(track), pads }] : [];
  });

const kitIdOf = ({ presetId, instrumentId }: InstrumentOfTrack): string => instrumentBaseId(presetId || instrumentId);
