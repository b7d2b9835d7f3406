/*
 * Checks that the validators of offline payloads hand on the known fields alone, and that a
 * payload which is wrong is refused with a precise message.
 */
import { playbackPlanSimpleSynthClip as playbackPlan } from "@corvane/agent";
import { expect, it } from "vitest";
import { validateProductAnalyzeOfflinePayload, validateProductRenderOfflinePayload } from "./productRequests.ts";

const config = {
  version: 4,
  sampleRate: 48_000,
  blockSize: 128,
  maxTracks: 0,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
};
const setupBatch = { version: 4, sequence: 1, commands: [] };
const files = {
  outputFilePath: "/etc/passwd",
  playbackPlanFilePath: "/secret",
  setupBatchFilePath: "/secret",
  id: "x",
};

it("lets a page ask for sound, and for no file", () => {
  const render = { config, playbackPlan, durationSeconds: 1 };
  // The paths, the id and the page's own policy are all gone from the answer: toEqual would fail
  // on any of them, and "require_idle" comes back as the fixed policy.
  expect(validateProductRenderOfflinePayload({ ...render, ...files, workspacePolicy: "require_idle" })).toEqual({
    ...render,
    workspacePolicy: "allow_configured_workspace",
  });
  const range = { rangeStartSeconds: 0, rangeEndSeconds: 1 };
  const analysis = { config, setupBatch, playbackPlan, target: { kind: "mix" }, ...range };
  expect(validateProductAnalyzeOfflinePayload({ ...analysis, ...files })).toEqual(analysis);
});

// The config is checked before the batch, and the batch before the rest, so a row has to be right
// only up to the part it tests.
it.each([
  [{}, "Invalid AudioEngineConfig shape or ABI version"],
  [{ config: { ...config, sampleRate: 1 } }, "sampleRate must be between 8000 and 192000"],
  [{ config, setupBatch: {} }, "Invalid AudioEngineCommandBatch shape or ABI version"],
  [{ config, durationSeconds: 0 }, "render_offline requires durationSeconds > 0"],
])("refuses to render %j", (payload, message) => {
  expect(() => validateProductRenderOfflinePayload(payload)).toThrow(message);
});
