import { describe, expect, it } from "vitest";
import {
  chatAttachmentListEntries,
  chatAttachmentPart,
  chatAttachmentPartsWithAssetOf,
  chatAttachmentsOfMessage,
} from "./messageAttachments.ts";
import { ASSET_ID, ATTACHMENT_ID, audioAttachment } from "./testing/attachments.ts";

const good = chatAttachmentPart(audioAttachment());
const unreadable = { type: "data-attachment", id: 7, data: { assetId: ASSET_ID, fileName: " Old\ntake.wav " } };
const nameless = { type: "data-attachment", data: null };
const message = { id: "m", role: "user", parts: [{ type: "text", text: "hi" }, good, unreadable, null, nameless] };

describe("the attachments of a message", () => {
  it("shows an entry for each, readable or not", () => {
    expect(chatAttachmentsOfMessage(message)).toEqual([audioAttachment()]);
    expect(chatAttachmentListEntries(message)).toEqual([
      { key: ATTACHMENT_ID, known: true, data: audioAttachment() },
      { key: "attachment-2", known: false, fileName: "Old take.wav" },
      { key: "attachment-4", known: false, fileName: "Attachment" },
    ]);
  });

  it("hands on whatever has a file, as it was", () => {
    const parts = chatAttachmentPartsWithAssetOf(message);
    expect(parts).toEqual([good, { type: "data-attachment", data: unreadable.data }]);
    expect(parts[1]).not.toHaveProperty("id");
  });

  it.each([undefined, null, "text", {}, { parts: {} }])("finds none in %j", (value) => {
    expect([chatAttachmentsOfMessage(value), chatAttachmentListEntries(value)]).toEqual([[], []]);
  });
});
