/*
 * Runs the clip restore through its four outcomes: a delete, a create, nothing, and an update with
 * only the changed fields.
 */
import { expect, it } from "vitest";
import type { ClipRecord } from "../records.ts";
import { testAsset, testAudioClip } from "../testing/audioClips.ts";
import { testClip } from "../testing/project.ts";
import { buildClipRestoreOps } from "./clipRestoreOps.ts";

const clip = testClip(1);
const clipId = clip.id;
/**
 * `version` is split off because the expected create carries the clip's id and content but no
 * version.
 */
const { version, asset, audioState, ...audioFields } = testAudioClip(2);

// An asset of null and a missing one count as equal, hence no operation for the unchanged clip.
it.each<[string, ClipRecord | undefined, ClipRecord | undefined, unknown[]]>([
  ["deletes a new one", undefined, clip, [{ type: "clip.delete", clipId }]],
  [
    "brings back a deleted one with its sound",
    testAudioClip(2),
    undefined,
    [{ type: "clip.create", clip: { ...audioFields, asset, audioState } }],
  ],
  ["leaves an unchanged one", { ...clip, asset: null }, clip, []],
  [
    "writes what differs",
    clip,
    { ...clip, name: "Verse", asset: testAsset },
    [{ type: "clip.update", clipId, patch: { name: "Clip 1", asset: null } }],
  ],
])("restoring a clip %s", (_, before, after, ops) => {
  expect(buildClipRestoreOps(before, after)).toEqual({ supported: true, ops });
});
