/*
 * Runs both sweeps on real temporary folders, in which links, a subfolder and files with other
 * names must survive.
 */
import { mkdirSync, readdirSync, renameSync, symlinkSync, unlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { allocatePlaybackPlanInputPath, PLAYBACK_PLAN_INPUT_DIR_NAME } from "./paths/playbackPlanInputPath.ts";
import { sweepStaleOfflineRenders, sweepStalePlanInputs } from "./sweepStaleFiles.ts";

it("removes what earlier runs left behind, but no recorded take", () => {
  const data = temporaryDirectory();
  // The folder doesn't exist yet, which counts as nothing to remove.
  expect(sweepStaleOfflineRenders(data)).toBe(0);
  const folder = join(data, "audio-offline-renders");
  mkdirSync(folder);
  // One name for each of the five patterns.
  const stale = ["render-1.wav", "export-1.mp3", "listening-1.f32", "x.partial", ".ravo-audio-host-1.tmp"];
  for (const name of [...stale, "take-1.wav"]) writeFileSync(join(folder, name), "");
  mkdirSync(join(folder, "render-folder"));
  // Its name matches a pattern, but the sweep looks at the link itself, which isn't a file.
  symlinkSync("take-1.wav", join(folder, "render-link"));

  expect(sweepStaleOfflineRenders(data)).toBe(stale.length);
  expect(readdirSync(folder).sort()).toEqual(["render-folder", "render-link", "take-1.wav"]);
});

it("removes plans whose requests never ended, but nothing in a folder that a link leads to", () => {
  const data = temporaryDirectory();
  const folder = join(data, PLAYBACK_PLAN_INPUT_DIR_NAME);
  const elsewhere = join(data, "elsewhere");
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, folder);
  // Written through the link, so the plan lies in the other folder.
  writeFileSync(allocatePlaybackPlanInputPath(data), "{}");
  expect(sweepStalePlanInputs(data)).toBe(0);

  // The same plan now lies in a real folder and is removed, which shows that only the link had
  // kept it.
  unlinkSync(folder);
  renameSync(elsewhere, folder);
  writeFileSync(join(folder, "notes.json"), "");
  expect(sweepStalePlanInputs(data)).toBe(1);
  expect(readdirSync(folder)).toEqual(["notes.json"]);
});
