import type { PartlyChangedField, TrackInstrumentSourceUpdate } from "./trackInstrumentSource.ts";

const FIELDS: readonly PartlyChangedField[] = ["synthVoice", "synthPatch", "drumPads"];

/** What an update removes before the rest of it applies, as an update. */
export function firstRemovals({ removedFirst = [] }: TrackInstrumentSourceUpdate): TrackInstrumentSourceUpdate {
  return Object.fromEntries(removedFirst.map((field) => [field, null]));
}

/** What both updates together remove first: the second goes on with what the first has removed. */
export function combineFirstRemovals(
  first: TrackInstrumentSourceUpdate,
  second: TrackInstrumentSourceUpdate,
): Pick<TrackInstrumentSourceUpdate, "removedFirst"> {
  const isRemoved = (field: PartlyChangedField) => Object.hasOwn(first, field) && first[field] == null;
  const removedFirst = FIELDS.filter(
    (field) => first.removedFirst?.includes(field) || (second[field] && isRemoved(field)),
  );
  return removedFirst.length > 0 ? { removedFirst } : {};
}
