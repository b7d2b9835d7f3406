import { normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { carryChange } from "../carryChange.ts";
import { type DeviceState, effectiveTrackDeviceKind } from "../deviceIdentity.ts";
import type { TrackRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";
import { buildDeviceDeltaOps } from "./deviceRestoreOps.ts";
import { playedPatch } from "./playedPatch.ts";
import { trackAfter } from "./trackAfter.ts";
import { normalizedSource } from "./trackRestoreOps.ts";

type Sound = TrackRecord["instrumentSource"];

interface SoundChange {
  readonly before: Sound;
  readonly mine: Sound;
  readonly theirs: Sound;
}

/**
 * The track's instrument settings once those of `theirs` have the change from `before` to `mine`, knob by knob: compared
 * is what plays, for a track keeps no more than what was changed of its preset. All of them must be of its instrument.
 */
export function carrySound(track: TrackRecord, { before, mine, theirs }: SoundChange, keepsTurned?: boolean): Sound {
  // What can't be read can't be taken apart.
  if ([track.instrumentSource, before, mine, theirs].some((sound) => !normalizedSource(sound))) return mine;
  const read = (instrumentSource: Sound) => readSound({ ...track, instrumentSource });
  const wanted = carryChange(read(before), read(mine), read(theirs), keepsTurned);
  const operations = buildDeviceDeltaOps(track.id, read(track.instrumentSource), wanted);
  return trackAfter(track, operations)?.instrumentSource ?? track.instrumentSource;
}

/** Whether the track's instrument plays the same with either: where a modulation stands among the others can't be heard. */
export function playsSame(track: TrackRecord, one: Sound, other: Sound): boolean {
  if (valuesEqual(one, other)) return true;
  if (!normalizedSource(one) || !normalizedSource(other)) return false;
  const [first, second] = [one, other].map((instrumentSource) => {
    const { synthPatch, ...others } = readSound({ ...track, instrumentSource }).instrumentSource ?? {};
    const routes = synthPatch?.modMatrix?.map((route) => [`${route.source}:${route.target}`, route]) ?? [];
    return { ...others, synthPatch: { ...synthPatch, modMatrix: Object.fromEntries(routes) } };
  });
  return valuesEqual(first, second);
}

/** The device with everything that it plays, whether it is stored or the preset's. */
export function readSound({ presetId, instrumentId, deviceKind, instrumentSource }: DeviceState): DeviceState {
  const device = { presetId, instrumentId, deviceKind };
  const source = normalizeTrackInstrumentSource(instrumentSource);
  const isSynth = (effectiveTrackDeviceKind(device) ?? "synth") === "synth";
  const synthPatch = isSynth ? playedPatch({ ...device, instrumentSource }) : source.synthPatch;
  return { ...device, instrumentSource: { ...source, ...(synthPatch && { synthPatch }) } };
}
