/*
 * Tests how entity versions are decoded from loose values and how wrong ones are refused.
 */
import { describe, expect, it } from "vitest";
import { ClockError, decodeEntityVersion, entityVersion, nextEntityVersion, requireEntityVersion } from "./clocks.ts";

describe("clocks", () => {
  // Number would turn blank text into 0, which is why blank text has its own rows.
  it.each([
    [7, 7],
    ["7", 7],
    [" 12 ", 12],
    ["", null],
    ["  ", null],
    ["7.5", null],
    ["-1", null],
    [-1, null],
    [true, null],
    [null, null],
  ])("decodes %j as %j", (value, expected) => {
    expect(decodeEntityVersion(value)).toBe(expected);
  });

  it("says which clock got a wrong value", () => {
    expect(() => requireEntityVersion("x")).toThrow(
      expect.objectContaining({
        name: "ClockError",
        clock: "EntityVersion",
        message: "EntityVersion must be a non-negative safe integer, got x",
      }),
    );
    // One more than the largest safe integer is no longer safe, so counting on throws.
    expect(() => nextEntityVersion(entityVersion(Number.MAX_SAFE_INTEGER))).toThrow(ClockError);
  });
});
