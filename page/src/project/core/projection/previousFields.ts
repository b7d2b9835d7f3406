import type { ProvisionalPreview } from "@corvane/project-ops";

/** Reads a field of the record, or of the previous one where the record has none. Null says that there is nothing. */
export function withPrevious<Entity extends object>(record: Entity, previous: Entity | undefined) {
  return <Field extends keyof Entity>(field: Field): Entity[Field] | undefined =>
    record[field] === undefined ? previous?.[field] : record[field];
}

export function previewFieldsOf(
  read: (field: keyof ProvisionalPreview) => string | number | null | undefined,
): ProvisionalPreview {
  return {
    provisionalRavoscript: read("provisionalRavoscript") ?? null,
    provisionalBaseVersion: read("provisionalBaseVersion") ?? null,
    provisionalPatchId: read("provisionalPatchId") ?? null,
    provisionalCreatedAt: read("provisionalCreatedAt") ?? null,
    provisionalAddedLines: read("provisionalAddedLines") ?? null,
    provisionalRemovedLines: read("provisionalRemovedLines") ?? null,
  } as ProvisionalPreview;
}
