/*
 * Compares two states of the project's settings field by field and puts all that differ into a
 * single update, or gives no operation when nothing does.
 */
import type { ProjectOperation } from "../operationForms.ts";
import { PROJECT_CONTENT } from "../recordFields/projectFields.ts";
import type { ProjectMetadataRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

/** The operation that takes the project's settings back from `after` to `before`. */
export function buildProjectRestoreOps(
  before: ProjectMetadataRecord,
  after: ProjectMetadataRecord,
): ProjectOperation[] {
  const changed = PROJECT_CONTENT.filter((field) => !valuesEqual(before[field], after[field]));
  if (changed.length === 0) return [];
  // A setting that was absent before is written as null, since leaving it out of the updates
  // wouldn't show that it has to go.
  return [
    { type: "project.update", updates: Object.fromEntries(changed.map((field) => [field, before[field] ?? null])) },
  ];
}
