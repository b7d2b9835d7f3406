import type { InstalledEffects } from "@corvane/project-ops";
import { valuesEqual } from "@corvane/project-ops";

interface EffectStep {
  readonly from: InstalledEffects;
  readonly to: InstalledEffects;
}

/**
 * The step as if it had been made on the chain that is there now. An effect that someone else has added or removed since
 * must not keep the step's own effects from coming back or going.
 */
export function onPresentChain(live: InstalledEffects, { from, to }: EffectStep): EffectStep {
  const [present, earlier, later] = [live.insertOrder, from.insertOrder, to.insertOrder];
  const removed = earlier.filter((kind) => !later.includes(kind));
  const added = later.filter((kind) => !earlier.includes(kind) && !present.includes(kind));
  const isAsRecorded = valuesEqual(present, earlier) || valuesEqual(present, later);
  if (isAsRecorded || removed.length + added.length === 0) return { from, to };

  const insertOrder = present.filter((kind) => !removed.includes(kind));
  for (const kind of added) insertOrder.splice(later.indexOf(kind), 0, kind);
  return { from: { ...from, insertOrder: present }, to: { ...to, insertOrder } };
}
