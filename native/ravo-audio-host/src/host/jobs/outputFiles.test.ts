/*
 * Checks in a real temporary folder that half-written files are cleared away only once the last of
 * several writers to one path has ended.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { unfinishedPath } from "../../files/putFile.ts";
import { OutputFiles } from "./outputFiles.ts";

const folder = mkdtempSync(join(tmpdir(), "output-files-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("a job that is given up takes nothing from another that writes the same file", async () => {
  const outputs = new OutputFiles();
  const path = join(folder, "render.wav");
  const goOn = Promise.withResolvers<void>();
  const slow = outputs.write(path, async () => {
    const unfinished = unfinishedPath(path);
    await writeFile(unfinished, "sound");
    await goOn.promise;
    await rename(unfinished, path);
  });
  const givenUp = () =>
    outputs.write(path, async () => {
      await writeFile(unfinishedPath(path), "half");
      throw new Error("cancelled");
    });
  // The slow job still counts as a writer here, so the count falls from 2 to 1 and nothing is
  // cleared.
  await expect(givenUp()).rejects.toThrow("cancelled");
  goOn.resolve();
  await slow;
  // The last writer succeeded, but the failure that both share still makes it clear the leftovers
  // before `slow` resolves.
  expect(readdirSync(folder)).toEqual(["render.wav"]);

  // Now the failing job is alone and clears up after itself.
  await expect(givenUp()).rejects.toThrow("cancelled");
  expect(readdirSync(folder)).toEqual(["render.wav"]);
});
