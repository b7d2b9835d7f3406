/*
 * Checks that a second read of the same folder gives the same owner key, and that a file left
 * empty or full of zeros is replaced by a new key that then stays.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { readOrWriteOwnerKey } from "./ownerKey.ts";

it("keeps its key, but not one that a power cut has emptied", () => {
  const folder = mkdtempSync(join(tmpdir(), "owner-key-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const key = readOrWriteOwnerKey(folder);
  expect(readOrWriteOwnerKey(folder)).toBe(key);
  for (const left of ["", "\0".repeat(key.length)]) {
    writeFileSync(join(folder, "owner-key"), left);
    const next = readOrWriteOwnerKey(folder);
    // 32 random bytes make 43 characters of base64url.
    expect(next).toMatch(/^[\w-]{43}$/);
    expect(readOrWriteOwnerKey(folder)).toBe(next);
  }
});
