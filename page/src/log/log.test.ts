/*
 * Pins down, with tables of inputs and expected texts, how logged or thrown values become text,
 * first for logs and reports and then for users. Two of the tables share one object that contains
 * itself. The last test replaces two console methods and checks what a logger writes at the level
 * chosen from the build's settings.
 */
import { afterEach, expect, it, vi } from "vitest";
import { errorMessageOf, serializeLogValue } from "./logText.ts";
import { messageOf, serviceMessageOf } from "./messageOf.ts";
import { chooseLogLevel, createPageLogger } from "./pageLogger.ts";

afterEach(() => void vi.restoreAllMocks());

const cycle: Record<string, unknown> = {};
// JSON.stringify throws on an object that contains itself, which leads into the catch of
// serializeLogValue.
cycle.cycle = cycle;

it.each([
  ["text", "text"],
  [12n, "12"],
  [undefined, "undefined"],
  [null, "null"],
  [new TypeError("wrong"), "TypeError: wrong"],
  [new TypeError(), "TypeError"],
  [{ a: 1 }, '{"a":1}'],
  [cycle, "[unserializable]"],
  [() => 1, "[unserializable]"],
])("writes %o as %s", (value, text) => expect(serializeLogValue(value)).toBe(text));

// A blank message counts as none: the error with " " is written out as its name, a colon, a space
// and that blank, hence two spaces at the end.
it.each([
  [new Error("wrong"), "wrong"],
  [new Error(" "), "Error:  "],
  ["wrong", "wrong"],
  [{ message: "wrong" }, "wrong"],
  [{ message: "  " }, '{"message":"  "}'],
  [{}, "fallback"],
  ["", "fallback"],
  [cycle, "fallback"],
])("says why of %o", (thrown, message) => expect(errorMessageOf(thrown, "fallback")).toBe(message));

const ID = "4f0c2a1e-93b7-4d1c-8a55-0b1f6c7d8e9f";

// ENOSPC also fits the pattern for system codes, so its row holds only while the full disk is
// asked about first.
it.each([
  ["This track is full.", "This track is full."],
  [`Track not found: ${ID}`, "Track not found"],
  [`Could not confirm whether project change ${ID} was saved`, "Could not confirm whether project change was saved"],
  ["Clip version conflict: expected 3, found 5.", "It failed"],
  ["ENOENT: no such file or directory, open 'song.wav'", "It failed"],
  ["ENOSPC: no space left on device, write", "The disk is full."],
  ['[{"code":"too_big","path":["name"]}]', "It failed"],
])("tells a user of “%s” what they understand", (message, told) =>
  expect(messageOf(new Error(message), "It failed")).toBe(told),
);

it("says of a request that was lost that there was no connection, and of any other what the service has said", () => {
  const failure = "Unable to save provider key.";
  expect(serviceMessageOf(new TypeError("Failed to fetch"), failure)).toBe(
    `${failure} Corvane can’t be reached right now. Check your connection.`,
  );
  expect(serviceMessageOf(new Error("This key has expired."), failure)).toBe("This key has expired.");
  // This is a TypeError too, but its message doesn't begin like a lost request, so only the given
  // text is left.
  expect(serviceMessageOf(new TypeError("x is undefined"), failure)).toBe(failure);
});

it("writes only what went wrong in a build for users", () => {
  const [info, warn] = (["info", "warn"] as const).map((level) => vi.spyOn(console, level).mockReturnValue());
  const release = { logLevel: "loud", isDevelopment: false, mode: "production" };
  const logger = createPageLogger(chooseLogLevel(release));
  logger.info("never");
  logger.warn("[sync] failed", 3, { a: 1 });
  expect(info).not.toHaveBeenCalled();
  // The three arguments reach the console as one string, joined by spaces.
  expect(warn.mock.calls).toEqual([['[sync] failed 3 {"a":1}']]);
  expect(chooseLogLevel({ ...release, isDevelopment: true })).toBe("debug");
  expect(chooseLogLevel({ ...release, mode: "staging" })).toBe("debug");
  expect(chooseLogLevel({ ...release, logLevel: "error" })).toBe("error");
});
