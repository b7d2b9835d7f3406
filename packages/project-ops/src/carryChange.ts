import { isRecord, pickDefined } from "@corvane/sound-catalog";
import { valuesEqual } from "./valueEqual.ts";

type Fields = Readonly<Record<string, unknown>>;

/** Half of one sound and half of another is none. */
const WHOLE_FIELDS = new Set(["asset", "samplerSample", "sampleRef", "lastSampleSource"]);

/** What `theirs` becomes when the change from `before` to `mine` is made in it. */
export function carryChange<Value>(before: Value, mine: Value, theirs: Value): Value {
  if (valuesEqual(before, mine)) return theirs;
  if (valuesEqual(before, theirs) || !isRecord(mine) || !isRecord(theirs)) return mine;
  const from: Fields = isRecord(before) ? before : {};
  // What was turned belongs to a waveform or a sample: when that has been replaced, there is nothing left to turn.
  if (isSoundSource(mine) && isSoundSource(theirs) && mine.mode !== theirs.mode) {
    return from.mode === mine.mode ? theirs : mine;
  }
  const keys = new Set([...Object.keys(theirs), ...Object.keys(mine)]);
  const members = Array.from(keys, (key) => [key, carryMember(key, from[key], mine[key], theirs[key])] as const);
  return pickDefined(Object.fromEntries(members)) as Value;
}

function carryMember(key: string, before: unknown, mine: unknown, theirs: unknown): unknown {
  if (WHOLE_FIELDS.has(key) && !valuesEqual(before, mine)) return mine;
  const carried = carryChange(before, mine, theirs);
  if (key !== "insertOrder" || carried !== mine || !Array.isArray(mine) || !Array.isArray(theirs)) return carried;
  return carryOrder(Array.isArray(before) ? before : [], mine, theirs);
}

/** Mine, without the effects that others have removed, and with those behind that they have added. */
function carryOrder(before: readonly unknown[], mine: readonly unknown[], theirs: readonly unknown[]) {
  const standing = mine.filter((effect) => theirs.includes(effect) || !before.includes(effect));
  return [...standing, ...theirs.filter((effect) => !before.includes(effect) && !mine.includes(effect))];
}

const isSoundSource = ({ mode }: Fields): boolean => mode === "synth" || mode === "sample";
