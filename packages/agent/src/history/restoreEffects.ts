import { type InstalledEffects, readEffects, type TrackRecord, valuesEqual } from "@corvane/project-ops";
import { onPresentChain } from "./presentEffectChain.ts";
import { type Tally, threeWayNested } from "./threeWay.ts";

type Effects = TrackRecord["effects"];

/** A track's effects with what a step changed of them taken to the step's other side, setting by setting. */
export function restoreEffects(live: Effects, from: Effects, to: Effects, tally: Tally): Effects {
  // With every default written out, since what one setting's absence means can depend on another.
  const present = readEffects(live);
  const step = onPresentChain(present, { from: readEffects(from), to: readEffects(to) }, tally);
  const { insertOrder, ...restored } = threeWayNested(present, step.from, step.to, tally) as InstalledEffects;
  const stored = [live, to].map((effects) => ({ effects, reading: readEffects(effects) }));
  const records = insertOrder.map((kind) => {
    const same = stored.find(({ reading }) => valuesEqual(reading[kind], restored[kind]));
    return [kind, same?.effects?.[kind] ?? restored[kind]];
  });
  return { insertOrder, ...Object.fromEntries(records) };
}
