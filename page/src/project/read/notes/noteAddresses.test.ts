/*
 * Follows the address of a note, taken at a line of one text, into a later text, where it must
 * come out as a line or as a reason why there is none. Both texts are projected to notes and made
 * into revisions first, since addresses are taken from the one and resolved against the other.
 * Fixed cases come first, then random short texts are held against a brute-force search for the
 * best pairings. Line rewriting is checked on its own.
 */
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { projectRavoScriptToNotesWithId } from "./projectScript.ts";
import { resolveOccurrenceLines, resolveOccurrences } from "./resolveOccurrences.ts";
import { rewriteScriptLines } from "./rewriteScriptLines.ts";
import { buildScriptRevision, occurrencesAtLines } from "./scriptRevision.ts";

/**
 * Both texts belong to "clip" unless told otherwise: addresses resolve only within the same
 * entity.
 */
const revisionOf = (source: string, entityId = "clip") =>
  buildScriptRevision(entityId, source, projectRavoScriptToNotesWithId(source, entityId));

const [C, D, E] = ["N: C4 @1:1 → 1", "N: D4 @1:2 → 1", "N: E4 @1:3 → 1"];

it("finds a note again wherever its line has gone, and never takes another for it", () => {
  const find = (before: readonly string[], line: number, after: readonly string[]) => {
    const [found] = resolveOccurrences(
      occurrencesAtLines(revisionOf(before.join("\n")), [line]),
      revisionOf(after.join("\n")),
    );
    return found?.ok ? found.line : found?.reason;
  };
  expect(find([C, D], 1, ["// new", C, E, D])).toBe(3);
  // E now stands on D's line and is still not taken for it.
  expect(find([C, D], 1, [C, E])).toBe("occurrence-missing");
  // Pairing C and D with their equals is the only way to get two pairs, so the first C is sure and
  // the last one is left without a partner.
  expect(find([C, D, C], 0, [C, D])).toBe(0);
  expect(find([C, D, C], 2, [C, D])).toBe("ambiguous");
  expect(find([C, C], 0, [C])).toBe("ambiguous");

  const old = revisionOf([C, D].join("\n"));
  const [address] = occurrencesAtLines(old, [0]);
  // With the same text, the line is where it was, whatever stands there.
  const moved = { revision: old, occurrence: { ...address!.occurrence, line: 7 } };
  expect(resolveOccurrenceLines([moved, address!], revisionOf(old.source))).toEqual({ ok: true, lines: [7, 0] });
  const others = [address!, { ...address!, revision: revisionOf(C, "other") }];
  // One address of another entity fails the whole request, and both addresses are listed as
  // unresolved.
  expect(resolveOccurrenceLines(others, revisionOf(D))).toMatchObject({
    ok: false,
    stale: { reason: "entity-changed", unresolved: [{ line: 0 }, { line: 0 }] },
  });
});

it("gives up on repeated notes in texts that are too long to align", () => {
  const lines = Array.from({ length: 2000 }, (_, index) => `N: C4 @${index + 2}:1 → 1`);
  const before = revisionOf([C, ...lines.slice(2), C].join("\n"));
  const after = revisionOf([C, D, ...lines.slice(2), C, E].join("\n"));
  const [first, second] = resolveOccurrences(occurrencesAtLines(before, [0, 1]), after);
  expect([before.occurrences.length, after.occurrences.length]).toEqual([2000, 2002]);
  expect(first).toMatchObject({ reason: "ambiguous" });
  expect(second).toEqual({ ok: true, line: 2 });
});

it("answers a line exactly when every best alignment of the texts does", () => {
  const texts = fc.array(fc.constantFrom(C, D), { maxLength: 5 });
  fc.assert(
    fc.property(texts, texts, (before, after) => {
      const addresses = occurrencesAtLines(revisionOf(before.join("\n")), [...before.keys()]);
      const found = resolveOccurrences(addresses, revisionOf(after.join("\n")));
      const best = bestAlignments(before, after);
      for (const [position, resolution] of found.entries()) {
        if (before.join() === after.join()) continue;
        // An alignment that leaves the line out adds undefined, so for C, C against C the first
        // line has the partners 0 and undefined, and isn't sure.
        const partners = new Set(best.map((alignment) => alignment.get(position)));
        const isOnlyOne = [before, after].every(
          (lines) => lines.filter((line) => line === before[position]).length === 1,
        );
        // A line that is unique in both texts is found even where it crosses another: from C, D to
        // D, C, each alignment can pair just one of them, yet both are answered.
        const [partner] = isOnlyOne ? [after.indexOf(before[position]!)] : partners;
        const isSure = isOnlyOne || (partners.size === 1 && partner !== undefined);
        expect(resolution.ok ? resolution.line : undefined).toBe(isSure ? partner : undefined);
      }
    }),
  );
});

type Alignment = ReadonlyMap<number, number>;

/** All ways to pair as many equal lines as possible without crossing. */
function bestAlignments(before: readonly string[], after: readonly string[]): readonly Alignment[] {
  // Line i is either left out or paired with an equal line q, after which only lines behind q are
  // open, so pairs can't cross. The number of ways grows fast, which is why the random texts stay
  // at five lines.
  const all = (i: number, j: number): Alignment[] => {
    if (i === before.length) return [new Map()];
    const partners = [...after.keys()].filter((q) => q >= j && after[q] === before[i]);
    return [...all(i + 1, j), ...partners.flatMap((q) => all(i + 1, q + 1).map((rest) => new Map([...rest, [i, q]])))];
  };
  const alignments = all(0, 0);
  const most = Math.max(...alignments.map(({ size }) => size));
  return alignments.filter(({ size }) => size === most);
}

it("changes single lines and leaves no line end over", () => {
  const rewrite = (text: string, remove: number[], replace: [number, string][] = []) =>
    rewriteScriptLines(text, { remove, replace: new Map(replace) }).source;
  // The line end before a removed last line goes with it.
  expect(rewrite("A\r\nB\nC", [2])).toBe("A\r\nB");
  expect(rewrite("A\r\nB\nC", [1])).toBe("A\r\nC");
  expect(rewrite("A\nB\nC", [1, 2])).toBe("A");
  expect(rewrite("A\nB\nC", [0, 1, 2])).toBe("");
  expect(rewrite("A\nB\n", [0])).toBe("B\n");
  // The new text takes over the line end of the line that it replaces.
  expect(rewrite("A\r\nB\nC", [], [[1, "X"]])).toBe("A\r\nX\nC");
  // From old lines to new ones; a removed line has no entry.
  expect([...rewriteScriptLines("A\nB\nC", { remove: [1] }).lineMap]).toEqual([
    [0, 0],
    [2, 1],
  ]);
});
