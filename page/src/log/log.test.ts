import { afterEach, expect, it, vi } from "vitest";
import { errorMessageOf, serializeLogValue } from "./logText.ts";
import { chooseLogLevel, createPageLogger } from "./pageLogger.ts";

afterEach(() => void vi.restoreAllMocks());

const cycle: Record<string, unknown> = {};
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

it("writes only what went wrong in a build for users", () => {
  const [info, warn] = (["info", "warn"] as const).map((level) => vi.spyOn(console, level).mockReturnValue());
  const release = { logLevel: "loud", isDevelopment: false, mode: "production" };
  const logger = createPageLogger(chooseLogLevel(release));
  logger.info("never");
  logger.warn("[sync] failed", 3, { a: 1 });
  expect(info).not.toHaveBeenCalled();
  expect(warn.mock.calls).toEqual([['[sync] failed 3 {"a":1}']]);
  expect(chooseLogLevel({ ...release, isDevelopment: true })).toBe("debug");
  expect(chooseLogLevel({ ...release, mode: "staging" })).toBe("debug");
  expect(chooseLogLevel({ ...release, logLevel: "error" })).toBe("error");
});
