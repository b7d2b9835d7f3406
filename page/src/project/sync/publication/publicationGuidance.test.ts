/*
 * Checks the wording for blocked publications and the link to the sound behind them, by calling
 * the functions with small hand-made blocks. Some cases give issues and others only the error
 * text, since either may be all that is known. Snapshots are cut down to the few fields the search
 * needs and cast to never to get past the type check.
 */
import { expect, it } from "vitest";
import type { PublicationAssetIssue, PublicationIssueCode } from "./publicationAssets.ts";
import { publicationFixLink } from "./publicationFix.ts";
import { publicationBlockedGuidance, publicationStatusDisplay } from "./publicationGuidance.ts";

/**
 * Has the form of a UUID because the link search takes no other id out of an error text.
 */
const ASSET = "5a929c5a-aa34-4a6f-81cc-e747c9393d3a";
const issue = (code: PublicationIssueCode): PublicationAssetIssue => ({ assetId: ASSET, code, message: `(${code})` });

// A blank error counts as none, and the two issues of the last case are told by the code that
// ranks first, not by the first in the list.
it.each([
  [
    { publicationError: `Asset ${ASSET} is missing from local storage.` },
    "Audio file is missing from disk",
    "Reconnect missing audio file: import it again",
  ],
  [{ publicationError: "An upload error" }, "Audio upload failed", "Retry publish after fixing upload errors"],
  [
    { publicationError: "1 sound hasn't been uploaded yet." },
    "Audio upload is still in progress",
    "Retry publish after uploads finish",
  ],
  [{ publicationError: "Your session expired" }, "Your session expired", "Sign in again to resume publishing"],
  [{ publicationError: " " }, "Publish blocked", null],
  [
    { assetIssues: [issue("missing"), issue("referenced_only")] },
    "2 referenced audio files need collecting",
    "Collect referenced audio before publishing",
  ],
])("explains %j by %s", (block, summary, actionHint) => {
  expect(publicationBlockedGuidance(block)).toMatchObject({ summary, actionHint });
});

it("says nothing twice, and cuts what is too long", () => {
  expect(publicationBlockedGuidance({ publicationError: "Your session expired" }).detail).toBe(
    "Your session expired - Sign in again to resume publishing",
  );
  // The label and its colon are taken off the error before the rest is added, or the line would
  // say "Audio upload failed" twice.
  expect(publicationBlockedGuidance({ publicationError: "Audio upload failed: Your storage is full." }).detail).toBe(
    "Audio upload failed - Retry publish after fixing upload errors - Your storage is full.",
  );
  const block = { publicationError: "It is missing.", assetIssues: [issue("local_missing")] };
  const { detail } = publicationBlockedGuidance(block);
  expect(detail).toBe(
    "Audio file is missing from disk - Reconnect missing audio file: import it again - It is missing.",
  );
  // A finished line that comes back as the error must not grow.
  expect(publicationBlockedGuidance({ ...block, publicationError: detail }).detail).toBe(detail);
  const display = publicationStatusDisplay({
    lifecycle: "publish_blocked",
    inFlight: false,
    publicationError: "x".repeat(200),
  });
  // The summary is cut to 72 characters, 71 and the ellipsis; with "Blocked: " that makes 81,
  // under the limit of 88, so the label isn't cut again.
  expect(display?.label).toBe(`Blocked: ${"x".repeat(71)}…`);
  expect(display?.tooltip).toBe(`${"x".repeat(71)}… - ${"x".repeat(200)}`);
  expect(publicationStatusDisplay({ lifecycle: "cloud_backed", inFlight: false })).toBeNull();
});

it("leads to the first clip or instrument that plays the sound, also when only the text of the failure is left", () => {
  const clip = { id: "clip", trackId: "track", startBeat: 4, asset: { assetId: ASSET } };
  // The first clip has no asset at all, and the search has to get past it.
  const snapshot = { clips: [{ id: "other" }, clip] } as never;
  const publicationError = `Publication: asset ${ASSET} failed local validation`;
  expect(publicationFixLink({ publicationError, snapshot })).toMatchObject({
    label: "Open clip",
    target: { kind: "clip", assetId: ASSET, clipId: "clip", trackId: "track", startBeat: 4 },
  });
  expect(publicationFixLink({ assetIssues: [issue("referenced_only")] })).toMatchObject({
    label: "Open workspace",
    target: { kind: "workspace" },
  });
  const kit = { id: "kit", instrumentSource: { drumPads: { 36: { asset: { assetId: ASSET } } } } };
  const withoutClips = { clips: [], tracks: [{ id: "track" }, kit] } as never;
  expect(publicationFixLink({ publicationError, snapshot: withoutClips })).toMatchObject({
    label: "Open workspace",
    target: { kind: "workspace", trackId: "kit" },
  });
  // Here the phrase is known but no id follows "Asset"; in the next case there is an id, but its
  // code isn't a local one. Neither gives a link, though the snapshot holds the clip.
  expect(publicationFixLink({ publicationError: "Asset one was deleted locally", snapshot })).toBeNull();
  expect(publicationFixLink({ assetIssues: [issue("upload_failed")], snapshot })).toBeNull();
});
