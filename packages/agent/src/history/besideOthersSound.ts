import {
  carryChange,
  carrySound,
  type DeviceState,
  isSameDevice,
  macrosOf,
  playsSame,
  type TrackRecord,
  withMacros,
} from "@corvane/project-ops";
import { same } from "./fieldGroups.ts";
import type { Tally } from "./threeWay.ts";

type Step = readonly [expected: TrackRecord, target: TrackRecord];

/** A knob that was only touched can be left moved by rounding, and no undo takes that back: it is nobody's change. */
export const soundsAlike = (one: DeviceState, other: DeviceState): boolean =>
  isSameDevice(one, other) && same(one.instrumentSource ?? {}, other.instrumentSource ?? {});

/** The step on either side as if what others have turned at the instrument since had been so, so that it stays. */
export function besideOthersSound(current: TrackRecord, step: Step, tally: Tally): Step {
  const [expected, target] = step;
  const isPlain = soundsAlike(expected, target) || step.some((side) => soundsAlike(current, side));
  if (isPlain) return step;
  const isOneInstrument = step.every((side) => isSameDevice(current, side));
  return isOneInstrument ? besideOthersKnobs(current, step, tally) : besideOthersInstrument(current, step, tally);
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
  const [live, to] = [current.instrumentSource, target.instrumentSource];
  const macros = carryChange(macrosOf(expected), macrosOf(current), macrosOf(target));
  if (soundsAlike({ ...current, instrumentSource: withMacros(live, macrosOf(expected)) }, expected)) {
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
