import { isRecord, pickDefined } from "@corvane/sound-catalog";
import { carryOrder } from "./carryOrder.ts";
import { valuesEqual } from "./valueEqual.ts";

type Fields = Readonly<Record<string, unknown>>;

/** Half of one sound and half of another is none. */
const WHOLE_FIELDS = new Set(["asset", "samplerSample", "sampleRef", "lastSampleSource"]);

/** They hold no more than what somebody has put there, one by one: none is the same as one without anything in it. */
const LAYERS = new Set(["drumPads", "synthPatch"]);

/**
 * What `theirs` becomes when the change from `before` to `mine` is made in it. What was turned belongs to a waveform or a
 * sample: when `theirs` has another, there is nothing left to turn, unless `keepsTurned` has that one stay.
 */
export function carryChange<Value>(before: Value, mine: Value, theirs: Value, keepsTurned = false): Value {
  if (valuesEqual(before, mine)) return theirs;
  if (valuesEqual(before, theirs) || !isRecord(mine) || !isRecord(theirs)) return mine;
  const from: Fields = isRecord(before) ? before : {};
  if (isSoundSource(mine) && isSoundSource(theirs) && mine.mode !== theirs.mode) {
    return from.mode === mine.mode && !keepsTurned ? theirs : mine;
  }
  const keys = new Set([...Object.keys(theirs), ...Object.keys(mine)]);
  const members = Array.from(
    keys,
    (key) => [key, carryMember(key, [from[key], mine[key], theirs[key]], keepsTurned)] as const,
  );
  return pickDefined(Object.fromEntries(members)) as Value;
}

type Sides<Value> = readonly [before: Value, mine: Value, theirs: Value];

function carryMember(key: string, sides: Sides<unknown>, keepsTurned: boolean): unknown {
  const [before, mine, theirs] = sides;
  if (WHOLE_FIELDS.has(key) && !valuesEqual(before, mine)) {
    const isOnlyTurned = assetOf(mine) !== undefined && valuesEqual(assetOf(before), assetOf(mine));
    return isOnlyTurned && !keepsTurned && !valuesEqual(assetOf(theirs), assetOf(mine)) ? theirs : mine;
  }
  if (LAYERS.has(key) && sides.filter(isLayer).length === 2 && sides.includes(undefined)) {
    const layer = carryChange<Fields>(...(sides.map((side) => side ?? {}) as unknown as Sides<Fields>), keepsTurned);
    return Object.keys(layer).length > 0 ? layer : undefined;
  }
  const carried = carryChange(before, mine, theirs, keepsTurned);
  if (carried !== mine || !Array.isArray(mine) || !Array.isArray(theirs)) return carried;
  const from = Array.isArray(before) ? before : [];
  if (key === "insertOrder") return carryOrder(from, mine, theirs);
  return key === "modMatrix" ? carryRoutes(from, mine, theirs) : carried;
}

const assetOf = (value: unknown): unknown => (isRecord(value) ? value.asset : undefined);

/** A whole patch is one, and stands for itself. */
const isLayer = (value: unknown): boolean => isRecord(value) && value.version === undefined;

/** A patch has one route for each pair of source and target. An older one, which may have several, is carried whole. */
function carryRoutes(...matrices: Sides<readonly Fields[]>) {
  const routes = matrices.map((matrix) => new Map(matrix.map((route) => [`${route.source}:${route.target}`, route])));
  if (routes.some(({ size }, index) => size !== matrices[index]!.length)) return matrices[1];
  const [before, mine, theirs] = routes.map((matrix) => Object.fromEntries(matrix));
  return Object.values(carryChange(before, mine, theirs)!);
}

const isSoundSource = ({ mode }: Fields): boolean => mode === "synth" || mode === "sample";
