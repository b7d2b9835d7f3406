/*
 * Checks an untyped list of transform operations and narrows it to TransformOperation values, or
 * refuses the list with the problems found. readOperationList deals with the list as a whole.
 * After that each entry is matched by its op to a rule, which gives the keys it may carry and the
 * checks for its target and fields. Issues from all entries are gathered before the verdict, so
 * one bad entry refuses the good ones too. No notes are looked at here: whether a range really
 * holds the expected number is decided in transformAdapter.ts, when the operations are lowered.
 */
import { isFiniteNumber, isRecord } from "@corvane/sound-catalog";
import { type MidiEditIssue, type MidiEditResult, midiEditIssue, refused } from "./editIssue.ts";
import {
  isNamedOperation,
  type NamedOperation,
  readOperationList,
  unknownOperation,
  unnamedOperation,
} from "./operationList.ts";
import { validateBeatRange, validateFields } from "./validation.ts";

export const MAX_TRANSFORM_OPERATIONS = 64;

// A key that isn't listed is refused: the agent would believe that it had an effect.
export const TRANSPOSE_KEYS = ["op", "target", "semitones"] as const;
/**
 * The optional strength has to be listed as well, because unknownKeys refuses whatever is missing
 * from its list.
 */
export const QUANTIZE_KEYS = ["op", "target", "gridBeats", "strength"] as const;
export const HUMANIZE_KEYS = ["op", "target", "seed", "timingBeats", "velocityAmount"] as const;
export const DUPLICATE_RANGE_KEYS = ["op", "target", "offsetBeats"] as const;
export const DELETE_RANGE_KEYS = ["op", "target"] as const;
export const BEAT_RANGE_KEYS = ["kind", "startBeat", "endBeat", "expectedNoteCount"] as const;
/**
 * With kind alone allowed, an "all" target that also has a startBeat is refused instead of having
 * its range ignored.
 */
export const ALL_TARGET_KEYS = ["kind"] as const;

/** The notes that start in [startBeat, endBeat). Another number of them than expected means that the agent's view is old. */
interface BeatRangeTarget {
  readonly kind: "beat_range";
  readonly startBeat: number;
  readonly endBeat: number;
  /**
   * Compared with the notes as the earlier operations of the same list leave them. If the first
   * operation copies three notes from [0, 4) into an empty [4, 8), a second one on [4, 8) must
   * expect 3, not 0.
   */
  readonly expectedNoteCount: number;
}

export type TransformTarget = { readonly kind: "all" } | BeatRangeTarget;

export type TransformOperation =
  | { readonly op: "transpose"; readonly target: TransformTarget; readonly semitones: number }
  | {
      readonly op: "quantize";
      readonly target: TransformTarget;
      readonly gridBeats: number;
      /**
       * Left out, it reaches quantizeStart as undefined, and the default of 1 there moves notes
       * fully onto the grid.
       */
      readonly strength?: number;
    }
  | {
      readonly op: "humanize";
      readonly target: TransformTarget;
      readonly seed: number;
      readonly timingBeats: number;
      readonly velocityAmount: number;
    }
  | { readonly op: "duplicate_range"; readonly target: BeatRangeTarget; readonly offsetBeats: number }
  | { readonly op: "delete_range"; readonly target: BeatRangeTarget };

type Issues = readonly MidiEditIssue[];
type OperationRule = {
  readonly keys: readonly string[];
  readonly validate: (entry: NamedOperation, path: string) => Issues;
};

/**
 * The Record type makes a new op without a rule a type error. The keys of this object also decide
 * at run time which op names are known.
 */
const RULES: Readonly<Record<TransformOperation["op"], OperationRule>> = {
  transpose: {
    keys: TRANSPOSE_KEYS,
    validate: (entry, path) => [...validateTarget(entry.target, path), ...validateFields(entry, ["semitones"], path)],
  },
  quantize: {
    keys: QUANTIZE_KEYS,
    validate: (entry, path) => [
      ...validateTarget(entry.target, path),
      ...validateFields(entry, ["gridBeats", "strength"], path),
    ],
  },
  humanize: {
    keys: HUMANIZE_KEYS,
    // An absent seed is refused here although applyNoteOperations can humanize without one. The
    // test is for undefined, so a seed of 0 passes it.
    validate: (entry, path) => [
      ...validateTarget(entry.target, path),
      ...(entry.seed === undefined ? [midiEditIssue("invalid_seed", `${path}.seed`, "humanize.seed is required")] : []),
      ...validateFields(entry, ["seed", "timingBeats", "velocityAmount"], path),
    ],
  },
  duplicate_range: {
    keys: DUPLICATE_RANGE_KEYS,
    // An offset of 0 would lay each copy exactly on its source. Negative offsets pass, and copies
    // that would land too far before beat 0 are refused during lowering.
    validate: (entry, path) => [
      ...validateRangeTarget(entry.target, path),
      ...validateFields(entry, ["offsetBeats"], path),
      ...(entry.offsetBeats === 0
        ? [midiEditIssue("invalid_offset", `${path}.offsetBeats`, "duplicate_range offsetBeats must be non-zero")]
        : []),
    ],
  },
  delete_range: { keys: DELETE_RANGE_KEYS, validate: (entry, path) => validateRangeTarget(entry.target, path) },
};

/**
 * Written by hand for the error message, so it has to be changed together with RULES.
 */
const EXPECTED_OPS = "transpose, quantize, humanize, duplicate_range, or delete_range";

export function validateTransformOperations(
  operations: unknown,
  toolName?: string,
): MidiEditResult<{ readonly operations: readonly TransformOperation[] }> {
  const list = readOperationList(operations, MAX_TRANSFORM_OPERATIONS);
  if (!list.ok) return list;
  // The index is the position in the caller's list, so a path such as operations[2].target points
  // at the entry to correct.
  const issues = list.operations.flatMap((entry, index) => validateEntry(entry, `operations[${index}]`, toolName));
  if (issues.length > 0) return refused(issues);
  // The cast rests entirely on the rules above: a field added to TransformOperation needs a check
  // there before it can be relied on.
  return { ok: true, operations: list.operations as readonly TransformOperation[] };
}

function validateEntry(entry: unknown, path: string, toolName?: string): Issues {
  if (!isNamedOperation(entry)) return [unnamedOperation(path)];
  if (!isTransformOp(entry.op)) return [unknownOperation(entry.op, path, EXPECTED_OPS, toolName)];
  const { keys, validate } = RULES[entry.op];
  // Both results are joined, so a misspelt key is reported along with the fields that fail.
  return [...unknownKeys(entry, keys, path), ...validate(entry, path)];
}

function isTransformOp(op: string): op is TransformOperation["op"] {
  // The in operator would also find inherited names: an op called "toString" would pass, and the
  // lookup in RULES would then give a function without keys or validate.
  return Object.hasOwn(RULES, op);
}

function validateTarget(target: unknown, path: string): Issues {
  if (!isRecord(target) || typeof target.kind !== "string") {
    const message = 'target must be { kind: "all" } or a beat_range';
    return [midiEditIssue("invalid_operation", `${path}.target`, message)];
  }
  if (target.kind === "all") return unknownKeys(target, ALL_TARGET_KEYS, `${path}.target`);
  // Takes the operation's path, not the target's, because validateRangeTarget appends ".target"
  // itself.
  if (target.kind === "beat_range") return validateRangeTarget(target, path);
  return [midiEditIssue("invalid_operation", `${path}.target.kind`, `Unknown target kind "${target.kind}"`)];
}

function validateRangeTarget(target: unknown, operationPath: string): Issues {
  const path = `${operationPath}.target`;
  // Operations that copy or delete end up here directly, so { kind: "all" } is refused for them
  // and they must state a range and a count.
  if (!isRecord(target) || target.kind !== "beat_range") {
    return [midiEditIssue("invalid_operation", path, "beat_range target is required")];
  }
  const { startBeat, endBeat, expectedNoteCount } = target;
  const issues = [...unknownKeys(target, BEAT_RANGE_KEYS, path), ...validateBeatRange(startBeat, endBeat, path)];
  // Compared only when both ends are finite numbers. A range from 4 to 4 is refused, since no
  // onset can lie in [4, 4).
  if (isFiniteNumber(startBeat) && isFiniteNumber(endBeat) && endBeat <= startBeat) {
    const message = "endBeat must be > startBeat for a non-empty half-open range";
    issues.push(midiEditIssue("invalid_range", path, message));
  }
  // Values such as -1, 2.5 or a missing count are malformed and give invalid_range. A count of 0
  // is well formed but announces an operation without effect, so it gets the code no_op instead.
  if (!isFiniteNumber(expectedNoteCount) || !Number.isInteger(expectedNoteCount) || expectedNoteCount < 0) {
    const message = "expectedNoteCount must be a non-negative integer";
    issues.push(midiEditIssue("invalid_range", `${path}.expectedNoteCount`, message));
  } else if (expectedNoteCount === 0) {
    const message = "beat_range expectedNoteCount 0 is an empty-range no-op";
    issues.push(midiEditIssue("no_op", `${path}.expectedNoteCount`, message));
  }
  return issues;
}

/**
 * Gives one issue for each extra key, even if its value is undefined. Missing keys are not noticed
 * here.
 */
function unknownKeys(record: object, known: readonly string[], path: string): Issues {
  return Object.keys(record)
    .filter((key) => !known.includes(key))
    .map((key) => midiEditIssue("invalid_operation", `${path}.${key}`, `Unknown or forbidden key "${key}"`));
}
