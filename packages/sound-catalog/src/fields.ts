import { isRecord } from "./record.ts";

export type Fields = Readonly<Record<string, unknown>>;

/** None when the value is no record. */
export function fieldsOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}
