/*
 * Compares the bytes of largeJson, read as text, with plain JSON.stringify.
 */
import { expect, it } from "vitest";
import { largeJson } from "./largeJson.ts";

it("is the JSON of the same value, to the letter, with long texts at any depth", () => {
  // Quotes, a backslash, the replacement pattern $& and a lone surrogate would each expose
  // careless cutting or encoding.
  const notes = 'N: C4 @1:1 → 1 // "soft" \\ $& \ud83c\n'.repeat(100);
  const value = {
    clips: { a: { notes, absent: undefined } },
    ops: [notes, `${notes}.`, "short", null, 1],
    at: new Date(0),
  };
  expect(largeJson(value).toString()).toBe(JSON.stringify(value));
});
