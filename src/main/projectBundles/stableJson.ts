import { ExportServiceError } from "../export/index.ts";

const MAX_DEPTH = 256;

/** The same text for the same content: fields in the order of their code units, and none that is absent. */
export function stringifyStable(value: unknown): string {
  if (value === undefined) return "null";
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${Array.from(value, (element) => stringifyStable(element)).join(",")}]`;
  const fields = presentFields(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${fields.map(([name, content]) => `${JSON.stringify(name)}:${stringifyStable(content)}`).join(",")}}`;
}

const presentFields = (record: object) => Object.entries(record).filter(([, content]) => content !== undefined);

/** Fails for what has no text, before any is written. */
export function assertWritable(value: unknown, ancestors = new Set<unknown>()): void {
  if (ancestors.size > MAX_DEPTH) throw new ExportServiceError("Project bundle metadata is too deeply nested.");
  if (["function", "symbol", "bigint"].includes(typeof value)) {
    throw new ExportServiceError("Project bundle metadata contains an unsupported value.");
  }
  if (typeof value !== "object" || value === null) return;
  if (ancestors.has(value)) throw new ExportServiceError("Project bundle metadata contains a cycle.");
  ancestors.add(value);
  for (const content of Object.values(value)) assertWritable(content, ancestors);
  ancestors.delete(value);
}
