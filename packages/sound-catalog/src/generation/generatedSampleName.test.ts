/*
 * Runs prompts through the naming function: stripped requests, words that merely begin like one,
 * prompts that yield no name, and the cut at 48 characters.
 */
import { expect, test } from "vitest";
import { descriptiveGeneratedSampleName } from "./generatedSampleName.ts";

// After "add " is removed, 48 letters fit exactly and stay whole. In the next case the 47th
// character is a space, so it is trimmed before the ellipsis.
test.each<[string, string | undefined]>([
  ["  Please generate\tme  a dusty lofi kick!!", "Dusty lofi kick"],
  ["some strings", "Some strings"],
  ["makeshift drum", "Makeshift drum"],
  ["make a", "Make a"],
  ["design.", "Design"],
  [" \n", undefined],
  ["?!", undefined],
  ["3f2504e0-4f89-41d3-9a0c-0305e82c3301", undefined],
  [`add ${"x".repeat(48)}`, `X${"x".repeat(47)}`],
  [`${"x".repeat(46)} ${"y".repeat(13)}`, `X${"x".repeat(45)}…`],
  // The cut falls into the middle of the emoji.
  [`${"x".repeat(46)}🎹 piano`, `X${"x".repeat(45)}…`],
])("%j is called %j", (prompt, name) => {
  expect(descriptiveGeneratedSampleName(prompt)).toBe(name);
});
