// A track's effects are merged setting by setting: "delay.wet" can be taken back while "delay.feedback" stays.
import { isRecord } from "@corvane/sound-catalog";

/** A list that makes sense only as a whole. */
export const WHOLE_VALUE_KEYS: ReadonlySet<string> = new Set(["insertOrder"]);

/** In place of a record, whose settings have leaves of their own: says that it is there. */
const IS_THERE = true;

export type Leaves = ReadonlyMap<string, unknown>;

/** What to write at a leaf; an absent value takes it away. */
export type LeafWrite = readonly [leaf: string, value: unknown];

export function nestedLeaves(value: unknown): Leaves {
  if (!isRecord(value)) return new Map();
  const leaves = Object.entries(value).flatMap(([key, part]): LeafWrite[] => {
    if (WHOLE_VALUE_KEYS.has(key) || !isRecord(part)) return [[key, part]];
    return [[key, IS_THERE], ...Object.entries(part).map(([param, own]): LeafWrite => [`${key}.${param}`, own])];
  });
  return new Map(leaves.filter(([, leaf]) => leaf !== undefined));
}

/** A record comes before its settings: one that is taken away must not come back with a setting. */
export function leafKeys(...leaves: readonly Leaves[]): string[] {
  const keys = [...new Set(leaves.flatMap((map) => [...map.keys()]))].sort();
  const isNested = (key: string) => key.includes(".");
  return [...keys.filter((key) => !isNested(key)), ...keys.filter(isNested)];
}

export function writeLeaves(base: unknown, writes: readonly LeafWrite[]): unknown {
  if (writes.length === 0) return base;
  const written = writes.reduce(writeLeaf, isRecord(base) ? base : {});
  return base === undefined && Object.keys(written).length === 0 ? undefined : written;
}

type Fields = Readonly<Record<string, unknown>>;

export function writeLeaf(record: Fields, [leaf, value]: LeafWrite): Fields {
  const [key = "", ...param] = leaf.split(".");
  const part = record[key];
  if (param.length > 0) {
    if (value === undefined && !isRecord(part)) return record;
    return { ...record, [key]: withMember(isRecord(part) ? part : {}, param.join("."), value) };
  }
  if (value === IS_THERE && !WHOLE_VALUE_KEYS.has(key)) return { ...record, [key]: isRecord(part) ? part : {} };
  return withMember(record, key, value);
}

function withMember(record: Fields, key: string, value: unknown): Fields {
  const { [key]: _, ...others } = record;
  return value === undefined ? others : { ...record, [key]: value };
}
