/*
 * Takes changes to a track's instrument from preview to the operations that are written. Updates
 * are folded into one, applied to the captured device and played through the runtime. On commit,
 * the device as captured and as changed are set against the track as it stands by then, so that a
 * change made elsewhere in the meantime is joined with this one. What still differs from the
 * current track becomes operations.
 */
import {
  buildDeviceDeltaOps,
  carryChange,
  carrySound,
  deviceChangeOrphansAutomationTarget,
  isSameDevice,
  type ProjectOperation,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import {
  combineTrackInstrumentSourceUpdates,
  INSTRUMENT_MACRO_KEYS,
  mergeTrackInstrumentSource,
  pickDefined,
} from "@corvane/sound-catalog";
import type { InstrumentOfTrack } from "../../../appState/instrumentDisplayId.ts";
import type { ProjectEntities } from "../../../appState/projectView.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { trackInstrumentOf } from "../selectors/trackRecords.ts";
import { type DeviceUpdates, presetPatchOf, resolveInstrumentChange } from "./instrumentChange.ts";
import { NOTHING_TO_WRITE, type ParameterChange, type ParameterDomainAdapter } from "./parameterDomain.ts";
import { requestPlaybackRefresh } from "./parameterRuntime.ts";

export const deviceParameters: ParameterDomainAdapter<"device"> = {
  label: "Device",
  captureDurable: trackInstrumentOf,
  mergePreview: combineDeviceUpdates,
  applyUpdates: (value, updates) => ({ ...value, ...resolveInstrumentChange(value, updates) }),
  planCommit(track, change, { automationLanes }) {
    const now = trackInstrumentOf(track);
    const device = deviceWithChange(track, now, change);
    const ops = buildDeviceDeltaOps(track.id, now, device);
    if (ops.length === 0) return NOTHING_TO_WRITE;
    // The comparison is with the track as it is now, not as it was captured, so a value that has
    // already arrived there by another way is not listed.
    const changed = Object.entries(device).filter(
      ([field, value]) => !valuesEqual(value, now[field as keyof InstrumentOfTrack]),
    );
    return {
      ops: [...orphanedAutomationLaneDeletes(track, device, automationLanes), ...ops],
      fields: pickDefined(Object.fromEntries(changed)),
    };
  },
  async play(runtime, trackId, value) {
    try {
      const hasNewInstrument = await runtime.applyDeviceRuntime(trackId, value);
      if (hasNewInstrument) await requestPlaybackRefresh({ reason: "preset-preview", instrumentTrackIds: [trackId] });
    } catch (error) {
      // The failure ends here: play still resolves, and the caller gets no rejection from a sound
      // that couldn't be applied.
      pageLogger.error("[ParameterInteraction] Instrument apply failed", error);
    }
  },
};

function combineDeviceUpdates(older: DeviceUpdates, newer: DeviceUpdates): DeviceUpdates {
  const [first, second] = [older.instrumentSource, newer.instrumentSource];
  const merged = { ...older, ...newer };
  // With a source on one side only, that one is kept. The spread alone isn't enough: an explicit
  // undefined in the newer update would overwrite the older source.
  if (!first || !second) return { ...merged, ...(first && { instrumentSource: second ?? first }) };
  if (typeof first !== "function" && typeof second !== "function") {
    return { ...merged, instrumentSource: combineTrackInstrumentSourceUpdates(first, second) };
  }
  return {
    ...merged,
    // A function needs a device to work on, and none is known yet, so the merge waits in a
    // function too. A third update can then be combined with it in the same way.
    instrumentSource(device) {
      const one = typeof first === "function" ? first(device) : first;
      // The newer one builds on what the older one has done: two steps up within a frame are two steps.
      const instrumentSource = mergeTrackInstrumentSource(device.instrumentSource, one, presetPatchOf(device));
      // If both add one to a value of 3, the first yields 4, and the second reads that 4 and
      // yields 5. From the untouched device both would yield 4.
      const other = typeof second === "function" ? second({ ...device, instrumentSource }) : second;
      return combineTrackInstrumentSourceUpdates(one, other);
    },
  };
}

/** The device as it is by now, with what was turned at it. Turning a knob never brings an instrument back. */
function deviceWithChange(
  track: TrackRecord,
  now: InstrumentOfTrack,
  { before, value }: ParameterChange<InstrumentOfTrack>,
): InstrumentOfTrack {
  const sounds = { before: before.instrumentSource, mine: value.instrumentSource, theirs: now.instrumentSource };
  const isChosen = !isSameDevice(before, value);
  // The instrument is the same when captured, after the change and now, so the sources can be
  // joined as wholes. If the current source is still the captured one, the changed source is taken
  // as it stands.
  if (!isChosen && isSameDevice(before, now)) {
    if (valuesEqual(sounds.before, sounds.theirs)) return { ...now, instrumentSource: sounds.mine };
    return { ...now, instrumentSource: carrySound(track, sounds) };
  }
  // Here an instrument was switched on at least one side, so only the macros cross over. If the
  // track went from A to B while a knob of A was turned, B stays and receives the turned macros.
  const turned = carryChange(sounds.before, sounds.mine, sounds.theirs);
  // Its level and tone are the track's whatever it plays, while a patch, pads and a sample belong to one instrument.
  const device = isChosen ? value : now;
  return { ...device, instrumentSource: { ...device.instrumentSource, ...macrosOf(turned) } };
}

/**
 * A missing source gives undefined for each key. Those are dropped, or they would blank out the
 * device's own macros in the spread.
 */
const macrosOf = (source: InstrumentOfTrack["instrumentSource"]) =>
  pickDefined(Object.fromEntries(INSTRUMENT_MACRO_KEYS.map((key) => [key, source?.[key]])));

/** The store refuses a device without the parameters that lanes automate: they go first. */
function orphanedAutomationLaneDeletes(
  track: TrackRecord,
  { deviceKind }: InstrumentOfTrack,
  lanes: ProjectEntities["automationLanes"],
): ProjectOperation[] {
  // Without a change of kind no lane loses its parameter, so the lanes needn't be searched.
  if (!deviceKind || deviceKind === track.deviceKind) return [];
  return Array.from(lanes.values()).flatMap(({ id: laneId, trackId, target }) =>
    trackId === track.id && deviceChangeOrphansAutomationTarget(target, deviceKind, track.trackKind)
      ? [{ type: "automation.lane.delete", laneId }]
      : [],
  );
}
