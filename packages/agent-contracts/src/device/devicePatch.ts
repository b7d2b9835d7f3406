/*
 * Defines the patch that apply_patch carries and the tests that its schema leaves open. The schema
 * admits synth sections as unknown values; `validateDeviceApplyPatch` then sorts the keys into
 * macros and sections, joins the sections with `synthPatch` and hands the result to
 * `validateSynthPatchUpdateShape`. That one applies the catalog's schema and, if it fits, looks at
 * the modulation matrix. Faults are gathered in the context passed along, not thrown.
 */
import {
  INSTRUMENT_MACRO_KEYS,
  isRecord,
  isSynthModRoutePair,
  SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS,
  synthPatchUpdateInputSchema,
} from "@corvane/sound-catalog";
import { z } from "zod";

/** The controls that the sampler and the drums share. */
export const SAMPLER_DRUMS_MACRO_KEYS = INSTRUMENT_MACRO_KEYS;

export const SYNTH_PATCH_TOP_LEVEL_KEYS: ReadonlySet<string> = new Set(SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS);

/** Synth sections stand here or inside `synthPatch`, so `validateDeviceApplyPatch` tests them once they are joined. */
export const devicePatchSchema = z.strictObject({
  ...fieldsFor(SAMPLER_DRUMS_MACRO_KEYS, z.number().optional()),
  synthPatch: z.record(z.string().min(1), z.unknown()).nullable().optional(),
  ...fieldsFor(SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS, z.unknown().optional()),
});

/**
 * Takes any record, not just one that `devicePatchSchema` has parsed, so it tests macro values and
 * unknown keys itself.
 */
export function validateDeviceApplyPatch(
  patch: Readonly<Record<string, unknown>>,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  const refuse = (message: string, ...path: string[]) =>
    context.addIssue({ code: "custom", message, path: [...pathPrefix, ...path] });
  const { synthPatch, ...fields } = patch;
  // A key set to undefined counts as not given; one set to null stays and is tested.
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  const isMacro = (key: string) => (SAMPLER_DRUMS_MACRO_KEYS as readonly string[]).includes(key);

  for (const [key, value] of given) {
    // Number.isFinite converts nothing, so the string "1" is refused like NaN.
    if (isMacro(key) && !Number.isFinite(value)) refuse(`Patch macro "${key}" requires a finite numeric value`, key);
  }
  const clears = synthPatch === null;
  const hasSynthPatch = synthPatch !== undefined && !clears;
  if (hasSynthPatch && !isRecord(synthPatch)) refuse("patch.synthPatch must be an object or null", "synthPatch");
  for (const [key] of given) {
    if (!isMacro(key) && !SYNTH_PATCH_TOP_LEVEL_KEYS.has(key)) refuse(`Unsupported device patch key "${key}"`, key);
  }

  const sections = given.filter(([key]) => SYNTH_PATCH_TOP_LEVEL_KEYS.has(key));
  // A patch of macros alone ends here, and so does `synthPatch: null` without sections.
  if (!hasSynthPatch && sections.length === 0) return;
  if (clears) refuse("device apply_patch cannot mix synthPatch:null with synth patch fields");
  // Agents copy whole patches, and those carry the version of their form.
  const { version: _, ...update } = { ...(isRecord(synthPatch) && synthPatch), ...Object.fromEntries(sections) };
  // Top-level sections were spread last, so a `filter` there replaces a whole `filter` inside
  // `synthPatch`. Issues are named by section without a `synthPatch` step, because the joined
  // update no longer tells where a section stood.
  validateSynthPatchUpdateShape(update, context, pathPrefix);
}

export function validateSynthPatchUpdateShape(
  update: unknown,
  context: z.RefinementCtx,
  path: readonly PropertyKey[] = [],
): void {
  const { data, error } = synthPatchUpdateInputSchema.safeParse(update);
  // There is data only if the shape fits, so a malformed update gets its shape issues and none
  // about the matrix.
  if (data) validateModMatrixEntries(data.modMatrix, context, [...path, "modMatrix"]);
  for (const issue of error?.issues ?? []) {
    context.addIssue({ code: "custom", message: issue.message, path: [...path, ...issue.path] });
  }
}

interface ModMatrixEntry {
  readonly source?: unknown;
  readonly target?: unknown;
  readonly depth?: number | undefined;
  readonly remove?: boolean | undefined;
}

/** Each entry changes the one route that its source and target name, so it has to name both and say what to do. */
export function validateModMatrixEntries(
  entries: readonly ModMatrixEntry[] = [],
  context: z.RefinementCtx,
  path: readonly PropertyKey[] = [],
): void {
  for (const [index, { source, target, depth, remove }] of entries.entries()) {
    const refuse = (message: string) => context.addIssue({ code: "custom", message, path: [...path, index] });
    if (!isSynthModRoutePair({ source, target })) {
      // An entry gets one issue at most, the pair before the depth. A depth of 0 is a depth, while
      // `remove: false` without one is refused.
      refuse('modMatrix entries need a source and a target other than "off"');
    } else if (remove !== true && depth === undefined) {
      refuse("modMatrix entries need a depth or remove: true");
    }
  }
}

function fieldsFor<Key extends string, Field extends z.ZodType>(keys: readonly Key[], field: Field) {
  // Object.fromEntries forgets the key names; the cast restores them, so that the inferred patch
  // type knows its fields.
  return Object.fromEntries(keys.map((key) => [key, field])) as Record<Key, Field>;
}
