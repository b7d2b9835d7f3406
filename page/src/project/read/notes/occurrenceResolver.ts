import type { NoteOccurrence, ScriptRevision } from "../projectedNote.ts";
import { noteIdentityKey } from "./projectScript.ts";

/** Two tables of this many numbers are 32 MB. */
export const OCCURRENCE_ALIGNMENT_CELL_LIMIT = 4_000_000;

/** "ambiguous": it may stand in several places, or be the one of several equal notes that went. */
export type LostReason = "occurrence-missing" | "ambiguous";

/**
 * Finds notes of an older text in a newer one. A note that is the only one of its kind in both is the same note;
 * among equal notes, one is only found when every best alignment of the two texts says so.
 */
export class OccurrenceResolver {
  private readonly oldKeys: readonly string[];
  private readonly newKeys: readonly string[];
  private readonly newLines: readonly number[];
  private readonly oldPositionOfLine: ReadonlyMap<number, number>;
  private readonly oldCounts = new Map<string, number>();
  private readonly newPositions = new Map<string, number[]>();
  /** Undefined until it is needed, null when it would be too large. */
  private alignment: Alignment | null | undefined;

  constructor(older: ScriptRevision, newer: ScriptRevision) {
    this.oldKeys = older.occurrences.map(({ note }) => noteIdentityKey(note));
    this.newKeys = newer.occurrences.map(({ note }) => noteIdentityKey(note));
    this.newLines = newer.occurrences.map(({ line }) => line);
    this.oldPositionOfLine = new Map(older.occurrences.map(({ line }, position) => [line, position]));
    for (const key of this.oldKeys) this.oldCounts.set(key, (this.oldCounts.get(key) ?? 0) + 1);
    for (const [position, key] of this.newKeys.entries()) {
      const positions = this.newPositions.get(key);
      if (positions) positions.push(position);
      else this.newPositions.set(key, [position]);
    }
  }

  /** The note's line in the newer text. */
  resolve({ line, note }: NoteOccurrence): number | LostReason {
    const key = noteIdentityKey(note);
    const position = this.oldPositionOfLine.get(line);
    const candidates = this.newPositions.get(key);
    if (position === undefined || this.oldKeys[position] !== key || !candidates) return "occurrence-missing";
    if (candidates.length === 1 && this.oldCounts.get(key) === 1) return this.newLines[candidates[0]!]!;

    if (this.alignment === undefined) this.alignment = alignSequences(this.oldKeys, this.newKeys);
    if (!this.alignment) return "ambiguous";
    const found = this.alignment.onlyPartnerOf(position, candidates);
    return found === null ? "ambiguous" : this.newLines[found]!;
  }
}

interface Alignment {
  /** The one candidate with which all longest common subsequences pair the old position; null without such a one. */
  onlyPartnerOf(position: number, candidates: readonly number[]): number | null;
}

function alignSequences(old: readonly string[], now: readonly string[]): Alignment | null {
  const [rows, columns] = [old.length + 1, now.length + 1];
  if (rows * columns > OCCURRENCE_ALIGNMENT_CELL_LIMIT) return null;
  // Numbers compare faster than texts, and there are millions of comparisons.
  const numbers = new Map<string, number>();
  const numbered = (keys: readonly string[]) =>
    Int32Array.from(keys, (key) => {
      const number = numbers.get(key) ?? numbers.size;
      numbers.set(key, number);
      return number;
    });
  const [a, b] = [numbered(old), numbered(now)];

  // The longest common subsequence of what lies before each pair of places, and of what lies behind.
  const before = new Int32Array(rows * columns);
  for (let i = 1; i < rows; i++) {
    for (let j = 1; j < columns; j++) {
      const cell = i * columns + j;
      before[cell] =
        a[i - 1] === b[j - 1] ? before[cell - columns - 1]! + 1 : Math.max(before[cell - columns]!, before[cell - 1]!);
    }
  }
  const behind = new Int32Array(rows * columns);
  for (let i = rows - 2; i >= 0; i--) {
    for (let j = columns - 2; j >= 0; j--) {
      const cell = i * columns + j;
      behind[cell] =
        a[i] === b[j] ? behind[cell + columns + 1]! + 1 : Math.max(behind[cell + columns]!, behind[cell + 1]!);
    }
  }
  const longest = behind[0]!;

  return {
    onlyPartnerOf(position, candidates) {
      const [row, next] = [position * columns, (position + 1) * columns];
      const partners = candidates.filter((q) => before[row + q]! + 1 + behind[next + q + 1]! === longest);
      if (partners.length !== 1) return null;
      for (let j = 0; j < columns; j++) if (before[row + j]! + behind[next + j]! === longest) return null;
      return partners[0]!;
    },
  };
}
