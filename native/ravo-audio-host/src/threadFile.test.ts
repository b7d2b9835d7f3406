/*
 * Checks when a thread is started from its bundle instead of its own module, and that failing to
 * make a bundle does no harm.
 */
import { statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterEach, expect, test, vi } from "vitest";
import { testFolder } from "./files/testing/soundFiles.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

test("a thread starts from its bundle only as long as none of its modules has changed", async () => {
  const folder = testFolder();
  vi.stubEnv("RAVO_AUDIO_HOST_BUNDLES", folder);
  // The bundle folder is read once, when the module loads, so a fresh import must follow the
  // changed variable.
  vi.resetModules();
  const { threadFile } = await import("./threadFile.ts");
  const path = join(folder, "soundThread.ts");
  writeFileSync(path, "export {};");
  const module = pathToFileURL(path);
  expect(threadFile(module)).toBe(module);

  const bundle = `${path}.mjs`;
  const { size, mtimeMs: modifiedMs } = statSync(path);
  writeFileSync(`${bundle}.json`, JSON.stringify({ files: [{ path, size, modifiedMs }] }));
  expect(threadFile(module)).toEqual(pathToFileURL(bundle));
  // The size stays the same here, so the new modification time alone makes the bundle outdated.
  utimesSync(path, 1, 1);
  expect(threadFile(module)).toBe(module);
});

test("the program goes on where no bundle can be written", async () => {
  // A plain file stands where a folder would be needed, so nothing can be created below it.
  const file = join(testFolder(), "file");
  writeFileSync(file, "");
  vi.stubEnv("RAVO_AUDIO_HOST_BUNDLES", join(file, "bundles"));
  vi.resetModules();
  const { threadFile } = await import("./threadFile.ts");
  vi.useFakeTimers();
  threadFile(pathToFileURL(file));
  expect(() => vi.runAllTimers()).not.toThrow();
});
