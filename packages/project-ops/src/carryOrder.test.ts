/*
 * Checks what becomes of one reordering when somebody else has changed the same list meanwhile:
 * each row gives the list before, mine, theirs and the merged result, with one letter for each
 * item.
 */
import { expect, it } from "vitest";
import { carryOrder } from "./carryOrder.ts";

// In the first row, x is put in at index 2 of "yab", right behind a, which gives "yaxb".
it.each([
  ["puts a new one behind the one behind which it was put", "ab", "axb", "yab", "yaxb"],
  ["puts a new first one before the next", "ab", "xab", "yab", "yxab"],
  ["puts it before the next also when the one before that is gone", "ab", "axb", "by", "xby"],
  ["leaves the last one last when others have moved the rest", "ab", "abx", "ba", "bax"],
  ["leaves the first one first", "ab", "xab", "ba", "xba"],
  ["leaves several in the middle there", "ab", "axyb", "ba", "bxya"],
  ["leaves one where others have put the same", "ab", "abx", "xab", "xab"],
  ["takes one away beside others' new ones", "ab", "b", "axb", "xb"],
  ["moves those that are there around others' new ones", "abc", "cab", "axbc", "cxab"],
  ["moves the rest when others have taken one away", "abc", "cba", "bc", "cb"],
])("%s", (_, before, mine, theirs, carried) => {
  expect(carryOrder([...before], [...mine], [...theirs]).join("")).toBe(carried);
});
