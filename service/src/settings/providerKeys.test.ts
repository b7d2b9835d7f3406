/*
 * Gives the store damaged keys, on a real database in a folder of its own, and expects refusals
 * and no row.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "../store/openDatabase.ts";
import { openProviderKeys } from "./providerKeys.ts";

test("a key that was copied in part isn't kept: no request can be sent with it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "provider-keys-test-"));
  const db = openDatabase(join(folder, "service.db"));
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const keys = openProviderKeys(db, folder);
  // The ellipsis, the bullets and the space each lie outside the characters from "!" to "~" that
  // write takes.
  for (const key of ["sk-…k7Qd", "sk-••••k7Qd", "sk-abc k7Qd"]) {
    await expect(keys.write("user", "openai", key)).rejects.toThrow(/whole key.*make a new one/);
  }
  expect(keys.providers("user")).toEqual([]);
});
