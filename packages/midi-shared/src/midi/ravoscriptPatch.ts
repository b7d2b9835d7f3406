/*
 * Applies exact edits to a script's text and returns either the whole new text or the issues that
 * prevent it, with nothing half done. `applyRavoScriptPatch` checks the source, validates the
 * operations, splices the text and then checks the result like any other script. Each stage ends
 * the run when it finds issues, so the later ones rely on what the earlier ones have proved.
 * Nothing is kept between calls.
 */
import { isNonEmptyText } from "@corvane/sound-catalog";
import { type ParsedRavoScript, parseRavoScript } from "../ravoscript/normalize.ts";
import type { MeterOrUnits } from "../ravoscript/timeSignature.ts";
import {
  type MidiEditIssue,
  type MidiEditResult,
  midiEditIssue,
  refuse,
  refused,
  sortMidiEditIssues,
} from "./editIssue.ts";
import { isNamedOperation, readOperationList, unknownOperation, unnamedOperation } from "./operationList.ts";
import { validateFields } from "./validation.ts";

/**
 * Compared with `String.length`, so it counts UTF-16 units and not bytes: the arrow "→" is one.
 */
export const MAX_PATCH_SOURCE_CHARS = 512000;
export const MAX_PATCH_EVENTS = 8192;
export const MAX_PATCH_OPERATIONS = 64;

interface Replace {
  readonly op: "replace";
  readonly oldText: string;
  readonly newText: string;
}

interface ReplaceAll {
  readonly op: "replace_all";
  readonly text: string;
}

type PatchOperation = Replace | ReplaceAll;

/**
 * `meter` goes to the parser both before and after the patch, so both readings place the beats
 * alike. `toolName` only serves the message about an unknown `op`.
 */
interface PatchOptions {
  readonly meter?: MeterOrUnits;
  readonly toolName?: string | undefined;
}

type PatchResult = MidiEditResult<{ readonly source: string }>;

/**
 * Replaces exact pieces of a clip's text, or all of it, and proves that the result may be committed. What the patch
 * doesn't touch stays as it was, to the character.
 */
export function applyRavoScriptPatch(source: string, operations: unknown, options: PatchOptions = {}): PatchResult {
  // Comes before the operations are read, so an unfit source is reported alone, whatever else is
  // wrong with the call.
  const unfit = unfitSource(source, options.meter);
  if (unfit) return refuse("invalid_operation", "source", unfit);
  const accepted = validatePatchOperations(operations, options.toolName);
  if (!accepted.ok) return accepted;
  // Validation lets a `replace_all` through only as the sole entry, so the first operation tells
  // which kind the whole patch is.
  const [first] = accepted.operations;
  const patched =
    first?.op === "replace_all"
      ? replaceWhole(source, first.text)
      : replacePieces(
          source,
          accepted.operations.filter((operation) => operation.op === "replace"),
        );
  if (!patched.ok) return patched;
  // Checks the whole text and not just the changed pieces: an error that was there before and is
  // still there refuses the patch too.
  const issues = validatePatchedSource(patched.source, options.meter);
  return issues.length > 0 ? refused(issues) : patched;
}

/** A text with errors may still be patched: that is how it gets mended. */
function unfitSource(source: unknown, meter: MeterOrUnits): string | null {
  if (typeof source !== "string") return "Source must be a string";
  // Measured before parsing, so that a text over the limit costs no parse.
  if (source.length > MAX_PATCH_SOURCE_CHARS) return `Source exceeds ${MAX_PATCH_SOURCE_CHARS} characters`;
  const script = parseRavoScript(source, meter);
  const count = countPlaybackEvents(script);
  if (script.errors.length > 0 || count <= MAX_PATCH_EVENTS) return null;
  return `Source projects to ${count} events (max ${MAX_PATCH_EVENTS})`;
}

/**
 * Notes without a pitch don't count, and a chord counts once, however many tones it has.
 */
export function countPlaybackEvents({ notes, chords }: ParsedRavoScript): number {
  return notes.filter((note) => note.pitch !== undefined).length + chords.length;
}

/**
 * Collects the issues of all entries before it refuses. On success the operations are either a
 * single `replace_all` or one or more `replace`, in the order of the call.
 */
export function validatePatchOperations(
  operations: unknown,
  toolName?: string,
): MidiEditResult<{ readonly operations: readonly PatchOperation[] }> {
  const list = readOperationList(operations, MAX_PATCH_OPERATIONS);
  if (!list.ok) return list;
  const issues: MidiEditIssue[] = [];
  // Keeps the path with each operation, because the index here falls behind the index in the call
  // once an entry has been refused.
  const accepted: { readonly path: string; readonly operation: PatchOperation }[] = [];
  list.operations.forEach((entry, index) => {
    const path = `operations[${index}]`;
    const operation = readPatchOperation(entry, path, toolName);
    // The key `op` is what tells an operation from an issue, so an issue must not get a field of
    // that name.
    if ("op" in operation) accepted.push({ path, operation });
    else issues.push(operation);
  });
  const [rewrite, ...others] = accepted.filter(({ operation }) => operation.op === "replace_all");
  const alone = "replace_all must be the only operation in the call";
  // Asks for the length of the raw list, not of the accepted one: a rewrite next to a malformed
  // entry is still told that it must stand alone.
  if (rewrite && list.operations.length > 1) {
    issues.push(midiEditIssue("invalid_operation", rewrite.path, `${alone} (exclusive full-document rewrite)`));
  }
  for (const { path } of others) issues.push(midiEditIssue("invalid_operation", path, alone));
  if (issues.length > 0) return refused(issues);
  return { ok: true, operations: accepted.map(({ operation }) => operation) };
}

/**
 * Returns a new object with the checked fields only. Further keys of the entry are dropped without
 * an issue.
 */
function readPatchOperation(entry: unknown, path: string, toolName?: string): PatchOperation | MidiEditIssue {
  if (!isNamedOperation(entry)) return unnamedOperation(path);
  const invalid = (field: string, message: string) => midiEditIssue("invalid_operation", `${path}.${field}`, message);
  if (entry.op === "replace") {
    const { oldText, newText } = entry;
    if (!isNonEmptyText(oldText)) return invalid("oldText", "replace.oldText must be a non-empty string");
    if (typeof newText !== "string") return invalid("newText", "replace.newText must be a string");
    if (oldText !== newText) return { op: "replace", oldText, newText };
    return midiEditIssue("no_op", path, "replace is a no-op when oldText equals newText");
  }
  if (entry.op === "replace_all") {
    const { text } = entry;
    if (typeof text !== "string") return invalid("text", "replace_all.text must be a string");
    return { op: "replace_all", text };
  }
  return unknownOperation(entry.op, path, "replace or replace_all", toolName);
}

/**
 * Can name `operations[0]` outright, since a rewrite is always the only operation when it gets
 * here.
 */
function replaceWhole(source: string, text: string): PatchResult {
  if (text.length > MAX_PATCH_SOURCE_CHARS) {
    const message = `replace_all text exceeds ${MAX_PATCH_SOURCE_CHARS} characters`;
    return refuse("invalid_operation", "operations[0].text", message);
  }
  if (text === source) {
    return refuse("no_op", "operations[0]", "replace_all is a no-op when text equals the current source");
  }
  return { ok: true, source: text };
}

/**
 * A half-open range in the source as it was: `end` is the first character after the piece. It is
 * not empty, as `oldText` isn't.
 */
interface LocatedEdit {
  readonly path: string;
  readonly start: number;
  readonly end: number;
  readonly newText: string;
}

/** All pieces are found in the text as it was, so no replacement can change what another one means. */
function replacePieces(source: string, replaces: readonly Replace[]): PatchResult {
  const issues: MidiEditIssue[] = [];
  const edits: LocatedEdit[] = [];
  // The index is still that of the call, because a list with a `replace_all` in it doesn't get
  // here.
  replaces.forEach(({ oldText, newText }, index) => {
    const path = `operations[${index}]`;
    const { start, count } = countOccurrences(source, oldText);
    if (count === 1) edits.push({ path, start, end: start + oldText.length, newText });
    else issues.push(misplaced(count, `${path}.oldText`));
  });
  if (issues.length > 0) return refused(issues);

  // Both the overlap check and the splicing below need ascending starts. The paths were fixed
  // before, so sorting doesn't change which operation an issue names.
  edits.sort((one, other) => one.start - other.start);
  const overlaps = overlappingEdits(edits);
  if (overlaps.length > 0) return refused(overlaps);

  let patched = "";
  let position = 0;
  for (const { start, end, newText } of edits) {
    patched += source.slice(position, start) + newText;
    position = end;
  }
  patched += source.slice(position);
  // Edits that each change something can still cancel each other out, which shows only in the
  // joined text.
  if (patched === source) return refuse("no_op", "operations", "Patch produces a byte-identical source");
  return { ok: true, source: patched };
}

/** Occurrences may overlap: "aa" is in "aaa" twice, and an edit of it would be a guess. */
function countOccurrences(source: string, text: string) {
  // Is -1 when there is no match, so `start` means something only with a `count` above 0.
  const start = source.indexOf(text);
  let count = 0;
  // Moves on by one character, not by the length of the text, or overlapping matches would be
  // missed. The text must not be empty: `indexOf` finds an empty one at every position, and the
  // loop would not end.
  for (let found = start; found !== -1; found = source.indexOf(text, found + 1)) count += 1;
  return { start, count };
}

function misplaced(count: number, path: string): MidiEditIssue {
  if (count === 0)
    return midiEditIssue("missing_match", path, "oldText does not match any region of the original source");
  const message = `oldText matches ${count} regions of the original source; widen the anchor until unique`;
  return midiEditIssue("ambiguous_match", path, message);
}

/**
 * Compares each edit with all later ones, because a long edit can cover several. Edits that merely
 * touch are fine: 0 to 2 and 2 to 4 pass. With 64 operations that is at most 2016 pairs.
 */
function overlappingEdits(sorted: readonly LocatedEdit[]): MidiEditIssue[] {
  return sorted.flatMap((earlier, index) =>
    sorted
      .slice(index + 1)
      .filter((later) => later.start < earlier.end)
      .map((later) =>
        midiEditIssue("overlapping_edit", later.path, `Replacement overlaps or nests with ${earlier.path}`),
      ),
  );
}

/** What every patched text must pass before it is committed. */
export function validatePatchedSource(source: string, meter?: MeterOrUnits): readonly MidiEditIssue[] {
  const unfit = (message: string) => [midiEditIssue("invalid_operation", "source", message)];
  if (source.length > MAX_PATCH_SOURCE_CHARS) return unfit(`Final source exceeds ${MAX_PATCH_SOURCE_CHARS} characters`);
  const script = parseRavoScript(source, meter);
  // Parse errors are returned alone, as the counts and values of a script that was only partly
  // read would mislead.
  if (script.errors.length > 0) {
    return sortMidiEditIssues(
      script.errors.map((message, index) => midiEditIssue("parse_error", `source.errors[${index}]`, message)),
    );
  }
  const count = countPlaybackEvents(script);
  if (count > MAX_PATCH_EVENTS) return unfit(`Final source projects to ${count} events (max ${MAX_PATCH_EVENTS})`);
  const timing = ["startBeats", "durationBeats", "velocity"] as const;
  // The index in `source.playback[...]` counts pitched notes only, so it isn't a line number and
  // skips notes without a pitch.
  const pitched = script.notes.filter((note) => note.pitch !== undefined);
  return sortMidiEditIssues([
    ...pitched.flatMap((note, index) => validateFields(note, ["pitch", ...timing], `source.playback[${index}]`)),
    ...script.chords.flatMap((chord, index) => validateFields(chord, timing, `source.chords[${index}]`)),
  ]);
}
