/*
 * Tests the limits of the asset reference schema by varying one valid reference.
 */
import { expect, test } from "vitest";
import { projectAssetReferenceSchema } from "./projectAssetReference.ts";

const reference = { assetId: "0A1b2c3d-0000-9999-abcd-0123456789ab", contentHash: "0f".repeat(32), byteLength: 1 };

test("an asset id may carry any version digit, and a length of zero seconds is one", () => {
  for (const valid of [reference, { ...reference, durationSeconds: 0 }]) {
    expect(projectAssetReferenceSchema.parse(valid)).toEqual(valid);
  }
});

// Each fault replaces or adds a single field, so that field alone causes the refusal. An optional
// field may be left out but not null, and an unknown key such as `displayName` is refused.
test.each([
  { contentHash: "0F".repeat(32) },
  { contentHash: "0f".repeat(31) },
  { byteLength: 0 },
  { byteLength: 1.5 },
  { assetId: "kick" },
  { mediaType: "" },
  { durationSeconds: -1 },
  { sampleRate: 0 },
  { channels: null },
  { displayName: "Kick" },
])("a reference with %j is refused", (fault) => {
  expect(projectAssetReferenceSchema.safeParse({ ...reference, ...fault }).success).toBe(false);
});
