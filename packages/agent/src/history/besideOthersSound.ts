import {
  carryChange,
  carrySound,
  type DeviceState,
  isSameDevice,
  playsSame,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import { DEFAULT_TRACK_INSTRUMENT_SOURCE, INSTRUMENT_MACRO_KEYS } from "@corvane/sound-catalog";
import type { Tally } from "./threeWay.ts";

type Sound = TrackRecord["instrumentSource"];
type Step = readonly [expected: TrackRecord, target: TrackRecord];

/** The step on either side as if what others have turned at the instrument since had been so, so that it stays. */
export function besideOthersSound(current: TrackRecord, step: Step, tally: Tally): Step {
  const [expected, target] = step;
  const isPlain = hasSameSound(expected, target) || step.some((side) => hasSameSound(current, side));
  if (isPlain) return step;
  const isOneInstrument = step.every((side) => isSameDevice(current, side));
  return isOneInstrument ? besideOthersKnobs(current, step, tally) : besideOthersInstrument(current, step, tally);
}

function hasSameSound(one: DeviceState, other: DeviceState): boolean {
  return isSameDevice(one, other) && valuesEqual(one.instrumentSource, other.instrumentSource);
}

function besideOthersKnobs(current: TrackRecord, [expected, target]: Step, tally: Tally): Step {
  const [live, from, to] = [current.instrumentSource, expected.instrumentSource, target.instrumentSource];
  const restored = carrySound(current, { before: from, mine: live, theirs: to }, true);
  const undone = carrySound(current, { before: from, mine: to, theirs: live });
  if (!playsSame(current, restored, undone)) tally.skipped += 1;
  return [
    { ...expected, instrumentSource: live },
    { ...target, instrumentSource: restored },
  ];
}

/**
 * A patch, pads and a sample belong to one instrument: they stay together when others have worked on them, or have chosen
 * another since.
 */
function besideOthersInstrument(current: TrackRecord, [expected, target]: Step, tally: Tally): Step {
  const [live, from, to] = [current.instrumentSource, expected.instrumentSource, target.instrumentSource];
  const macros = carryChange(macrosOf(from), macrosOf(live), macrosOf(to));
  if (hasSameSound({ ...current, instrumentSource: withMacros(live, macrosOf(from)) }, expected)) {
    return [
      { ...expected, instrumentSource: live },
      { ...target, instrumentSource: withMacros(to, macros) },
    ];
  }
  tally.skipped += 1;
  const { instrumentId, presetId, deviceKind } = current;
  const device = { instrumentId, presetId, deviceKind };
  return [
    { ...expected, ...device, instrumentSource: live },
    { ...target, ...device, instrumentSource: withMacros(live, macros) },
  ];
}

/** What is the track's, whatever it plays. */
function macrosOf(sound: Sound) {
  const complete = { ...DEFAULT_TRACK_INSTRUMENT_SOURCE, ...sound };
  return Object.fromEntries(INSTRUMENT_MACRO_KEYS.map((key) => [key, complete[key]]));
}

function withMacros(sound: Sound, macros: ReturnType<typeof macrosOf>): Sound {
  return valuesEqual(macrosOf(sound), macros) ? sound : { ...sound, ...macros };
}
