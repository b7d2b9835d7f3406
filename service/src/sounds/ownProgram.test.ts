/*
 * Checks that ownProgram points to files that exist, so the encoder must be built first, and that
 * a path with spaces stays one argument.
 */
import { existsSync } from "node:fs";
import { expect, it } from "vitest";
import { ownProgram } from "./ownProgram.ts";

it("starts the studio's programs without a shell, also on Windows", () => {
  expect(existsSync(ownProgram("ravo-encode", [], "linux")[0])).toBe(true);
  const [command, [source, ...args]] = ownProgram("ravo-audio-host", ["C:\\Corvane Studio\\a b.wav"], "win32");
  expect([command, existsSync(source), args]).toEqual([process.execPath, true, ["C:\\Corvane Studio\\a b.wav"]]);
});
