/*
 * Makes a sealer recover from a key file that was left empty.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openSealer } from "./secretStorage.ts";

test("secrets can be kept again after a full disk had no room for their key", () => {
  const folder = mkdtempSync(join(tmpdir(), "secret-storage-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // Its size of 0 isn't that of a whole key, so seal writes a new one.
  writeFileSync(join(folder, "secrets-key"), "");
  const sealed = openSealer(folder).seal("sk-secret");
  // A second sealer has to read that key from the folder.
  expect(openSealer(folder).open(sealed)).toBe("sk-secret");
});
