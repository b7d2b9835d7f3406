/*
 * Pins down what sanitizeMediaErrorMessage leaves of a message: paths become "[path]", and a
 * message with nothing else to say becomes the general text. Long input must be cut and handled in
 * bounded time.
 */
import { expect, it } from "vitest";
import { sanitizeMediaErrorMessage } from "./mediaErrorText.ts";

it.each([
  ["Could not read C:\\Users\\jo\\take.wav today", "Could not read [path] today"],
  ["/Users/jo/take.wav", "Media request failed"],
  ["Can't open /Users/jo/Library/Application Support/x/a.wav: full", "Can't open [path] full"],
  ['Can\'t open "/Users/jo/My Song/the take.wav", sorry', 'Can\'t open "[path]", sorry'],
  ["Moved /tmp/a.wav to /Users/jo/Jo's Songs/b.wav now", "Moved [path] to [path] now"],
  ["No codec for \\\\nas\\Old Takes\\a.aif.", "No codec for [path]"],
  ["Missing /Data/My Songs/kick.mp3 there", "Missing [path] there"],
  ["The track is full", "The track is full"],
  ["  ", "Media request failed"],
  [new Error("x"), "Media request failed"],
])("tells of %s no path", (message, told) => {
  expect(sanitizeMediaErrorMessage(message)).toBe(told);
});

it("stays short, also for texts of any length", () => {
  // Trimmed, the text has 299 characters; 200 are kept and the ellipsis makes 201.
  expect(sanitizeMediaErrorMessage("ab ".repeat(100))).toHaveLength(201);
  const start = process.cpuUsage();
  sanitizeMediaErrorMessage("/tmp/a b".repeat(2000));
  sanitizeMediaErrorMessage("/a b".repeat(2000));
  // The CPU time is in microseconds, so the limit is one second for both calls.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});
