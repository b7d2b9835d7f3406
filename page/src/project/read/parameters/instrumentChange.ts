import { valuesEqual } from "@corvane/project-ops";
import {
  copySynthFactoryPresetPatch,
  type DeviceKind,
  defaultSynthPatchForPreset,
  inferDeviceKindFromAssignment,
  isSynthFactoryPresetId,
  isUserPresetId,
  macrosOfNewInstrument,
  mergeTrackInstrumentSource,
  normalizeTrackInstrumentSource,
  type SynthPatch,
  type TrackInstrumentSource,
  type TrackInstrumentSourceUpdate,
} from "@corvane/sound-catalog";
import {
  type InstrumentOfTrack,
  instrumentBaseId,
  normalizeInstrumentDisplayId,
} from "../../../appState/instrumentDisplayId.ts";

export interface InstrumentAssignment {
  readonly presetId: string;
  readonly instrumentId: string;
  readonly deviceKind: DeviceKind;
}

/** The instrument that an update meets, with the settings that it brings along. */
export interface ResolvedDevice extends InstrumentAssignment {
  readonly instrumentSource: TrackInstrumentSource;
}

export interface DeviceUpdates {
  readonly presetId?: string | null;
  readonly instrumentId?: string | null;
  readonly deviceKind?: DeviceKind;
  readonly instrumentSource?: TrackInstrumentSourceUpdate | ((device: ResolvedDevice) => TrackInstrumentSourceUpdate);
}

export function resolveInstrumentAssignment(
  id: string | null | undefined,
  deviceKind?: DeviceKind,
): InstrumentAssignment {
  const presetId = normalizeInstrumentDisplayId(id);
  const inferred = inferDeviceKindFromAssignment({ presetId }) ?? "sampler";
  return {
    presetId,
    instrumentId: instrumentBaseId(presetId),
    // An id says for sure only that it means a synthesizer or a drum kit.
    deviceKind: inferred === "sampler" ? (deviceKind ?? inferred) : inferred,
  };
}

/** What of a track's device changes with the updates. Another preset brings its own sound. */
export function resolveInstrumentChange(
  current: InstrumentOfTrack,
  { presetId, instrumentId, deviceKind, instrumentSource }: DeviceUpdates,
): InstrumentOfTrack {
  const currentId = current.presetId || current.instrumentId;
  const assigned = resolveInstrumentAssignment(currentId);
  const before = { ...assigned, deviceKind: current.deviceKind ?? assigned.deviceKind };
  const asksForPreset = Boolean(presetId || instrumentId);
  const assignment =
    asksForPreset || deviceKind
      ? resolveInstrumentAssignment(presetId || instrumentId || currentId, deviceKind)
      : undefined;
  const device = assignment ?? before;
  const isOther = device.presetId !== before.presetId || device.deviceKind !== before.deviceKind;

  const { drumPads, ...withoutPads } = normalizeTrackInstrumentSource(current.instrumentSource);
  const dropsPads = isOther && drumPads !== undefined;
  const former: TrackInstrumentSource = dropsPads || !drumPads ? withoutPads : { ...withoutPads, drumPads };
  const newMacros = asksForPreset ? macrosOfNewInstrument(device.deviceKind, before.deviceKind) : {};
  const base = mergeTrackInstrumentSource(former, newMacros);
  const update =
    typeof instrumentSource === "function"
      ? instrumentSource({ ...device, instrumentSource: base })
      : (instrumentSource ?? undefined);
  const changed = (source: TrackInstrumentSource): InstrumentOfTrack => ({ ...assignment, instrumentSource: source });

  if (asksForPreset && isSynthFactoryPresetId(device.presetId)) {
    const synthPatch = copySynthFactoryPresetPatch(device.presetId);
    const preset = mergeTrackInstrumentSource(base, { synthPatch, synthVoice: null });
    return changed(update ? mergeTrackInstrumentSource(preset, update) : preset);
  }
  if (asksForPreset && isUserPresetId(device.presetId)) {
    // The preset's sound is in the user's library alone: without it, the track would get the name and not the sound.
    if (!update?.synthPatch) return {};
    return changed(mergeTrackInstrumentSource(base, { synthVoice: null, ...update }));
  }
  // Older tracks keep the sound of their waveform apart from its name.
  const hasOwnSound = base.synthPatch || base.synthVoice;
  const hadOwnSound = isSynthFactoryPresetId(before.presetId) || isUserPresetId(before.presetId) || hasOwnSound;
  if (asksForPreset && !update && hadOwnSound) {
    return changed(mergeTrackInstrumentSource(base, { synthPatch: null, synthVoice: null }));
  }
  // A change of one knob lies over what the preset says of the others.
  const presetPatch = presetPatchOf({ ...device, instrumentSource: base });
  if (update) return changed(mergeTrackInstrumentSource(base, update, presetPatch));
  return dropsPads || !valuesEqual(former, base) ? changed(base) : { ...assignment };
}

/** What a synthesizer plays as long as nobody has turned anything. */
export const presetPatchOf = ({ deviceKind, presetId, instrumentSource }: ResolvedDevice): SynthPatch | undefined =>
  deviceKind === "synth" ? defaultSynthPatchForPreset(presetId, instrumentSource.synthVoice) : undefined;
