/*
 * Takes chat attachments through their life with a seeded store and real files on disk: draft,
 * binding to a message, release, lookup, upload and adoption from another device. Drafts of the
 * shared fixture start at time 0 and the tests pass small numbers as the time, so that expiry can
 * be reckoned by hand. SQL sets the states that would be slow or awkward to reach through the
 * functions.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type CatalogLifecycle, evaluateExportReadiness } from "@corvane/agent";
import { createAudioClipState } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { assetRow, insertTestAsset, transferRow } from "../../testing/assets.ts";
import { PROJECT_ID, testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { claimAssetDownload, claimNextAssetTransfer } from "../assets/assetTransferClaims.ts";
import { listProjectAssets } from "../assets/projectAssets.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import type { LocalProjectStore } from "../store.ts";
import { adoptRemoteChatAttachment } from "./adoptedChatAttachment.ts";
import { bindChatAttachments, ChatAttachmentsMissingError, unbindChatAttachments } from "./chatAttachmentBinding.ts";
import {
  CHAT_ATTACHMENT_DRAFT_HOLD_MS as DAY,
  discardChatAttachment,
  insertChatAttachmentDraftTx,
  listHeldChatAttachmentAssetIds,
} from "./chatAttachmentHolds.ts";
import {
  chatAttachmentAvailability,
  chatAttachmentProjectIsCloudBacked,
  lookupChatAttachmentHold,
} from "./chatAttachmentLookup.ts";
import { releaseChatAttachments } from "./chatAttachmentRelease.ts";
import { scheduleChatAttachmentUploadsTx } from "./chatAttachmentUploads.ts";

/** A project with drafts of these attachments at time 0, each with an asset of the same id and its file. */
function openStoreWithDrafts(attachmentIds: readonly string[], lifecycle?: CatalogLifecycle): LocalProjectStore {
  const store = openSeededStore(lifecycle);
  for (const id of attachmentIds) {
    // Without a remote copy, so that binding or publishing has something to upload.
    insertTestAsset(store, id, { remote_state: "local_only" });
    mkdirSync(dirname(pathOf(store, id)), { recursive: true });
    // A lookup asks only whether there is a file, so two bytes will do, whatever hash and length
    // the asset row has.
    writeFileSync(pathOf(store, id), "la");
    insertChatAttachmentDraftTx(store, PROJECT_ID, id, { attachmentId: id, chatId: "chat", kind: "midi" }, 0);
  }
  return store;
}

/**
 * Has to agree with the relative path in the row from `insertTestAsset`, or lookups wouldn't find
 * the files written here.
 */
const pathOf = (store: LocalProjectStore, id: string) => join(store.projectsBaseDir, PROJECT_ID, "assets", id, "a.wav");

/**
 * Includes drafts, and by default looks just after they were made.
 */
const lookup = (store: LocalProjectStore, id: string, chatId = "chat", now = 1) =>
  lookupChatAttachmentHold(store, PROJECT_ID, chatId, id, { includeDraft: true, now });

describe("sending a message", () => {
  it("keeps all its attachments or changes none", () => {
    const store = openStoreWithDrafts(["a", "b"]);
    const bind = (ids: string[], chatId = "chat") => bindChatAttachments(store, PROJECT_ID, chatId, ids, 10);
    // Each unknown id is reported once, in the order given: "x" comes twice in the call but once
    // in the error.
    expect(() => bind(["a", "x", "b", "y", "x"])).toThrow(new ChatAttachmentsMissingError(["x", "y"]));
    // Both were valid in the call that failed, yet neither was bound.
    expect([lookup(store, "a").state, lookup(store, "b").state]).toEqual(["draft", "draft"]);
    // An id may come twice in one call, and may be bound again to the chat that has it already.
    bind(["a", "a", "b"]);
    bind(["a"]);
    expect([lookup(store, "a").state, lookup(store, "b").state]).toEqual(["bound", "bound"]);
    // Once bound to a chat, an attachment counts as missing for the others.
    expect(() => bind(["a"], "other")).toThrow("Chat attachments are missing on this device: a");
  });

  it("takes a draft of another chat along, and one that has expired while its file is there", () => {
    const store = openStoreWithDrafts(["a", "b"]);
    // Marks the files for clean-up, so that the check below can see that binding takes the mark
    // away.
    store.db.exec("UPDATE project_assets SET local_gc_after = 5");
    // The draft was made for "chat" at 0 and ran out after one day. Two days on, "other" can still
    // bind it, because its file is there.
    bindChatAttachments(store, PROJECT_ID, "other", ["a"], 2 * DAY);
    expect(lookup(store, "a", "other").state).toBe("bound");
    expect(assetRow(store, "a").local_gc_after).toBeNull();
    rmSync(pathOf(store, "b"));
    expect(() => bindChatAttachments(store, PROJECT_ID, "chat", ["b"], 2 * DAY)).toThrow(ChatAttachmentsMissingError);
  });

  it.each<[CatalogLifecycle, string | undefined]>([
    ["local_only", undefined],
    ["cloud_backed", "a"],
  ])("from a project that is %s uploads %s", (lifecycle, uploaded) => {
    const store = openStoreWithDrafts(["a"], lifecycle);
    expect(chatAttachmentProjectIsCloudBacked(store, PROJECT_ID)).toBe(lifecycle === "cloud_backed");
    bindChatAttachments(store, PROJECT_ID, "chat", ["a"], 10);
    // With nothing to claim, the result is null and `?.` makes it undefined, which is what the
    // table expects for the local project.
    expect(claimNextAssetTransfer(store, 10)?.assetId).toBe(uploaded);
  });
});

it("uploads what messages hold when the project is published", () => {
  const store = openStoreWithDrafts(["bound", "draft", "expired", "free"], "local_only");
  bindChatAttachments(store, PROJECT_ID, "chat", ["bound"], 10);
  // The expiry is the very time of the upload call below: a draft whose time equals `now` has
  // already run out.
  store.db.exec("UPDATE chat_attachments SET draft_expires_at = 10 WHERE attachment_id = 'expired'");
  discardChatAttachment(store, PROJECT_ID, "free");
  scheduleChatAttachmentUploadsTx(store, PROJECT_ID, 10);
  // One claim more than is due: the empty third one shows that neither "expired" nor "free" was
  // queued. `sort` puts undefined last.
  const claims = [1, 2, 3].map(() => claimNextAssetTransfer(store, 10)?.assetId);
  expect(claims.sort()).toEqual(["bound", "draft", undefined]);
});

it("holds an attachment for a day after it was taken out of a message, or for good", () => {
  const store = openStoreWithDrafts(["a", "b"]);
  const held = (now: number) => listHeldChatAttachmentAssetIds(store, PROJECT_ID, now).sort();
  bindChatAttachments(store, PROJECT_ID, "chat", ["a", "b"], 10);
  // "b" belongs to "chat", so the call for "other" leaves it bound.
  unbindChatAttachments(store, PROJECT_ID, "other", ["b"], 20);
  unbindChatAttachments(store, PROJECT_ID, "chat", ["a"], 20);
  // The day runs from the unbinding at 20 and not from the draft at 0. So "a" is held at 19 + DAY
  // but no longer at 20 + DAY, while "b", still bound, has no end.
  expect([held(19 + DAY), held(20 + DAY)]).toEqual([["a", "b"], ["b"]]);
  // Discarding removes the draft "a" but leaves the bound "b", which goes only when the chat is
  // released.
  for (const id of ["a", "b"]) discardChatAttachment(store, PROJECT_ID, id);
  expect([lookup(store, "a").state, lookup(store, "b").state]).toEqual(["none", "bound"]);
  releaseChatAttachments(store, PROJECT_ID, "chat");
  expect(held(20)).toEqual([]);
});

it("finds an attachment only for its own chat, with the file if it is here", () => {
  const store = openStoreWithDrafts(["a"]);
  const hold = { attachmentId: "a", assetId: "a", kind: "midi", contentHash: "a".repeat(64) };
  expect(lookup(store, "a")).toEqual({ state: "draft", hold: { ...hold, localPath: pathOf(store, "a") } });
  expect(lookup(store, "a", "other")).toEqual({ state: "other" });
  // A draft made at 0 is over at exactly one day, not one moment later.
  expect(lookup(store, "a", "chat", DAY)).toEqual({ state: "other" });
  expect(lookupChatAttachmentHold(store, PROJECT_ID, "chat", "a")).toEqual({ state: "other" });

  const availability = () => Object.fromEntries(chatAttachmentAvailability(store, PROJECT_ID, ["a", "x", "a"]));
  expect(availability()).toEqual({ a: "present", x: "missing" });
  // A claim for clean-up makes the file count as missing while it is still on disk.
  store.db.exec("UPDATE project_assets SET local_gc_claim_id = 'claim'");
  expect(availability().a).toBe("missing");
  store.db.exec("UPDATE project_assets SET local_gc_claim_id = NULL");
  rmSync(pathOf(store, "a"));
  expect(availability().a).toBe("missing");
  // The hold outlives its file: the rest stays as it was and only the path becomes null.
  expect(lookup(store, "a")).toEqual({ state: "draft", hold: { ...hold, localPath: null } });
  // The list is empty and it still throws, as the project id is checked before any asset is looked
  // up.
  expect(() => chatAttachmentAvailability(store, "../x", [])).toThrow('Unsafe project id "../x"');
});

describe("an attachment sent from another device", () => {
  const remote = {
    projectId: PROJECT_ID,
    chatId: "chat",
    attachmentId: "r",
    assetId: "r",
    kind: "audio",
    contentHash: "a".repeat(64),
    byteLength: 1000,
    mediaType: "audio/wav",
  } as const;

  it("is held and downloaded, again after a download that had failed", () => {
    const store = openSeededStore();
    adoptRemoteChatAttachment(store, remote, 10);
    expect(lookup(store, "r")).toMatchObject({ state: "bound", hold: { kind: "audio", localPath: null } });
    // There is a claim only if adopting queued a download; with null, the destructuring would fail
    // the test.
    const { id } = claimAssetDownload(store, PROJECT_ID, "r", 10)!;
    // None of these values is that of a fresh transfer, so the check below shows that all three
    // are reset.
    store.db.exec("UPDATE asset_transfers SET state = 'failed', attempt_count = 8, next_attempt_at = 99");
    adoptRemoteChatAttachment(store, remote, 20);
    expect(transferRow(store, id)).toMatchObject({ state: "pending", attempt_count: 0, next_attempt_at: null });
  });

  it("needs no download when the file is here", () => {
    const store = openSeededStore();
    insertTestAsset(store, "r");
    adoptRemoteChatAttachment(store, remote, 10);
    expect(assetRow(store, "r")).toMatchObject({ remote_state: "available", media_type: "audio/wav" });
    // Null means that neither a download nor an upload was queued.
    expect(claimNextAssetTransfer(store, 10)).toBeNull();
  });

  it("can be exported as soon as it is played, and not only once the hosted service has answered", () => {
    const track = testTrack({ trackKind: "audio" });
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [track] }));
    const asset = testAsset(9, { durationSeconds: 4, channels: 2, sampleRate: 48_000 });
    const { assetId, contentHash, byteLength } = asset;
    // The asset's own id, hash and length are used, so that the adopted row and the clip's asset
    // describe the same file.
    adoptRemoteChatAttachment(store, { ...remote, assetId, contentHash, byteLength }, 10);
    // Stands in for a finished download; no bytes are needed for this check.
    store.db.exec("UPDATE project_assets SET local_state = 'present'");
    const clip = { id: testId(3), trackId: track.id, asset, audioState: createAudioClipState(asset) };
    const ops = [{ type: "clip.create", clip } as const];
    const { state } = applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "import", ops });
    const { clips, tracks } = state.workingSnapshot;
    const assets = listProjectAssets(store, PROJECT_ID);
    const song = { projectId: PROJECT_ID, workingGeneration: state.workingGeneration, engineReady: true };
    expect(evaluateExportReadiness({ ...song, clips, tracks, assets }).blockers).toEqual([]);
  });

  it("is refused when it is another one than known here", () => {
    const store = openStoreWithDrafts(["a"]);
    adoptRemoteChatAttachment(store, remote, 10);
    const adopt = (fields: object) => () => adoptRemoteChatAttachment(store, { ...remote, ...fields }, 20);
    // The same asset id with a length of 1 instead of 1000 is taken for a different file.
    expect(adopt({ byteLength: 1 })).toThrow('Remote asset metadata mismatch for "r"');
    // One field differs each time: "r" in another chat, "r" with the asset of "a", and "a", which
    // has its own asset, with the asset of "r".
    for (const fields of [{ chatId: "other" }, { assetId: "a" }, { attachmentId: "a" }]) {
      expect(adopt(fields)).toThrow("belongs to another chat or asset");
    }
  });
});
