import type { ProjectOperation } from "../operationForms.ts";
import type { ProjectMetadataRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

const RESTORED_FIELDS = [
  "name",
  "description",
  "tags",
  "tempo",
  "key",
  "scale",
  "timeSignature",
  "loopStart",
  "loopEnd",
  "loopEnabled",
  "masterVolumeDb",
  "quantization",
] as const satisfies readonly (keyof ProjectMetadataRecord)[];

/** The operation that takes the project's settings back from `after` to `before`. */
export function buildProjectRestoreOps(
  before: ProjectMetadataRecord,
  after: ProjectMetadataRecord,
): ProjectOperation[] {
  const changed = RESTORED_FIELDS.filter((field) => !valuesEqual(before[field], after[field]));
  if (changed.length === 0) return [];
  return [
    { type: "project.update", updates: Object.fromEntries(changed.map((field) => [field, before[field] ?? null])) },
  ];
}
