/*
 * Checks that a name such as "..tone.wav" isn't taken for a step out of its folder, while a file
 * in a folder that isn't listed is still refused.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { allowedInput, allowedOutput } from "./allowedFolders.ts";
import { makeFolders } from "./testing/program.ts";

test("a file whose name begins with two dots lies in its folder", async () => {
  const { samples, outputs, elsewhere } = makeFolders();
  const sound = join(samples, "..tone.wav");
  // An input is looked up by its real path, so it must exist; an output needs only its folder.
  writeFileSync(sound, "");
  expect(await allowedInput(sound, [samples])).toBe(sound);
  expect(await allowedOutput(join(outputs, "..take.wav"), [outputs])).toBe(join(outputs, "..take.wav"));
  await expect(allowedOutput(join(elsewhere, "take.wav"), [outputs])).rejects.toThrow("outside");
});
