/*
 * Changes one good registration a field or two at a time, so that each refusal can be traced to
 * the fields in its row.
 */
import { expect, it } from "vitest";
import { isExportSampleBufferId, isSampleAssetRegistration } from "./sampleAsset.ts";

const registration = {
  assetId: "piano-c4",
  absolutePath: "/samples/c4.wav",
  format: "wav",
  bufferId: 1,
  usage: "instrument",
};

it.each([
  [{}, true],
  [{ absolutePath: "C:\\samples\\c4.wav" }, true],
  [{ absolutePath: "C:/samples/c4.wav" }, true],
  [{ absolutePath: "samples/c4.wav" }, false],
  [{ absolutePath: "C:c4.wav" }, false],
  [{ format: "WAV" }, false],
  [{ usage: "loop" }, false],
  [{ assetId: "../c4" }, false],
  [{ bufferId: 1.5 }, false],
  [{ bufferId: -1 }, false],
  [{ bufferId: "1" }, false],
  [{ loopStartFrame: null, loopEndFrame: 100 }, true],
  [{ frameCount: null }, false],
])("judges a registration with %j", (fields, valid) => {
  expect(isSampleAssetRegistration({ ...registration, ...fields })).toBe(valid);
});

it("knows the buffers of an export", () => {
  // The base itself is still outside the export range, which starts one above it; 2 ** 53 is large
  // enough but no longer a safe integer.
  expect([2_000_000_000, 2_000_000_001, 2 ** 53].map(isExportSampleBufferId)).toEqual([false, true, false]);
});
