import {
  inferDeviceKindFromAssignment,
  isCanonicalSynthPatch,
  isRecord,
  isVersionedSynthPatch,
  normalizeTrackInstrumentSource,
  pickDefined,
  type TrackInstrumentSource,
} from "@corvane/sound-catalog";
import { type DeviceIdentity, type DeviceState, isSameDevice } from "../deviceIdentity.ts";
import { SAMPLER_MACRO_KEYS } from "../deviceParams.ts";
import type { ProjectOperation } from "../operationForms.ts";
import type { TrackRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";
import { playedPatch } from "./playedPatch.ts";
import { diffRecords, SYNTH_CONTINUOUS_RELATIVE_PATHS } from "./synthPatchDifference.ts";

/** What samplers and drum kits can be told. */
export const MACRO_KEYS = SAMPLER_MACRO_KEYS;

/** The operations that bring a track's device from the one state to the other, parameters by parameters. */
export function buildDeviceDeltaOps(trackId: string, from: DeviceState, to: DeviceState): ProjectOperation[] {
  const assignsDevice = !isSameDevice(from, to);
  const assignment = assignsDevice ? [assignDevice(trackId, to)] : [];
  const sources = [assignsDevice ? from.instrumentSource : withPlayedSections(from, to), to.instrumentSource];
  const [before, after] = sources.map((source) => normalizeTrackInstrumentSource(source));
  return [...assignment, ...sourceChanges(trackId, from, to, before!, after!, assignsDevice)];
}

/**
 * A track may hold no more than some changes to its preset, and get an oscillator whole all the same. Compared with what
 * plays, only what was turned is sent, and leaves what others turn meanwhile.
 */
function withPlayedSections(from: DeviceState, to: DeviceState): DeviceState["instrumentSource"] {
  const turned = to.instrumentSource?.synthPatch;
  if (!turned || [turned, from.instrumentSource?.synthPatch].some(isVersionedSynthPatch)) return from.instrumentSource;
  const sections = Object.entries(playedPatch(from)).filter(([name]) => name in turned);
  return { ...from.instrumentSource, synthPatch: Object.fromEntries(sections) };
}

function assignDevice(trackId: string, device: DeviceIdentity): ProjectOperation {
  return { type: "device.assign", trackId, ...namedIdentity(device) };
}

/** The parts of a device's identity that can be assigned: only those that there are. */
export function namedIdentity({ instrumentId, presetId, deviceKind }: DeviceIdentity) {
  return pickDefined({ instrumentId: instrumentId || undefined, presetId: presetId || undefined, deviceKind });
}

function sourceChanges(
  trackId: string,
  from: DeviceState,
  to: DeviceState,
  before: TrackInstrumentSource,
  after: TrackInstrumentSource,
  assignsDevice: boolean,
): ProjectOperation[] {
  if (valuesEqual(before, after)) return [];
  const setSource = (instrumentSource: TrackRecord["instrumentSource"] = {}): ProjectOperation[] => [
    { type: "track.update", trackId, updates: { instrumentSource } },
  ];
  if (!valuesEqual(before.drumPads, after.drumPads) || !valuesEqual(before.samplerSample, after.samplerSample)) {
    return setSource(to.instrumentSource);
  }
  const kind = to.deviceKind ?? from.deviceKind ?? inferredKind(to, from);
  const keepsVoice = valuesEqual(before.synthVoice, after.synthVoice);
  // A track that leaves the synthesizer has another device by now, and that takes no patch.
  if (!keepsVoice && kind !== "synth") return setSource(to.instrumentSource);

  // No operation sets a synthesizer's level alone.
  if (kind === "synth" && before.levelDb !== after.levelDb) return setSource(to.instrumentSource);

  const operations: ProjectOperation[] = [];
  const applyPatch = (patch: Readonly<Record<string, unknown>>) => {
    if (Object.keys(patch).length > 0) operations.push({ type: "device.applyPatch", trackId, patch });
  };
  const params = macroParams(kind, before, after);
  const voice = keepsVoice ? {} : { synthVoice: after.synthVoice ?? null };

  if (!after.synthPatch) {
    if (before.synthPatch) operations.push({ type: "device.clearPatch", trackId });
    applyPatch(voice);
  } else if (assignsDevice && isCanonicalSynthPatch(after.synthPatch)) {
    if (namesProjectAsset(after.synthPatch)) return setSource(to.instrumentSource);
    applyPatch({ synthPatch: after.synthPatch, ...voice });
  } else {
    const synthPatch = diffRecords(before.synthPatch, after.synthPatch);
    // No patch operation may bring in an asset, and none can take a field away.
    if (namesProjectAsset(synthPatch) || losesSampleEnd(before.synthPatch, after.synthPatch))
      return setSource({ ...to.instrumentSource, synthPatch: after.synthPatch });
    Object.assign(params, continuousParams(before.synthPatch, after.synthPatch));
    applyPatch({ ...(synthPatch !== undefined && { synthPatch }), ...voice });
  }
  pushParamOps(operations, trackId, params);
  return operations;
}

function inferredKind(to: DeviceState, from: DeviceState) {
  return inferDeviceKindFromAssignment({
    presetId: to.presetId ?? from.presetId,
    instrumentId: to.instrumentId ?? from.instrumentId,
  });
}

function macroParams(
  kind: DeviceState["deviceKind"],
  before: TrackInstrumentSource,
  after: TrackInstrumentSource,
): Record<string, number> {
  if (kind !== "sampler" && kind !== "drums") return {};
  const changed = MACRO_KEYS.filter((key) => before[key] !== after[key]);
  return Object.fromEntries(changed.map((key) => [`instrument.${kind}.${key}`, after[key]]));
}

function continuousParams(before: unknown, after: unknown): Record<string, number> {
  const changed = SYNTH_CONTINUOUS_RELATIVE_PATHS.flatMap((path) => {
    const value = valueAt(after, path);
    return typeof value === "number" && value !== valueAt(before, path) ? [[`instrument.synth.${path}`, value]] : [];
  });
  return Object.fromEntries(changed);
}

function valueAt(patch: unknown, path: string): unknown {
  return path.split(".").reduce((part, key) => (isRecord(part) ? part[key] : undefined), patch);
}

function namesProjectAsset(value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  return (isRecord(value) && value.kind === "projectAsset") || Object.values(value).some(namesProjectAsset);
}

/** A sample without an end is played to its own. */
const losesSampleEnd = (before: unknown, after: unknown): boolean =>
  ["oscA.source", "oscB.source"].some(
    (source) => valueAt(before, `${source}.endMs`) !== undefined && valueAt(after, `${source}.endMs`) === undefined,
  );

/** At most one operation, however many parameters there are. */
export function pushParamOps(
  operations: ProjectOperation[],
  trackId: string,
  params: Readonly<Record<string, number>>,
): void {
  const [first, ...others] = Object.entries(params);
  if (!first) return;
  if (others.length > 0) operations.push({ type: "device.setParams", trackId, params });
  else operations.push({ type: "device.setParam", trackId, path: first[0], value: first[1] });
}
