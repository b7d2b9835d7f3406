/*
 * Sends raw calls through the serving side of the chat attachment channels and looks at the
 * answers, so the argument rules are tested without a page or real files. Accepted and refused
 * arguments stand in two tables that meet at the limits. The last test puts the page's client in
 * front, to follow a thrown failure all the way back.
 */
import { describe, expect, it, vi } from "vitest";
import { CHAT_ATTACHMENT_PATH_MAX_LENGTH, chatAttachmentMissing, chatAttachmentsEdge } from "./chatAttachments.ts";
import { EdgeError } from "./edge.ts";
import { createEdgeClient, matchEdgeFailure } from "./edgeClient.ts";
import { type EdgeHandlers, serveEdge } from "./serveEdge.ts";

const ID = "11111111-2222-3333-4444-555555555555";
const target = { projectId: ID, chatId: ID, attachmentId: ID };

function serve(handlers: Partial<EdgeHandlers<typeof chatAttachmentsEdge>> = {}) {
  // Each operation gets a stub, so that a test names only the handlers it needs; those are spread
  // last and win.
  const others = Object.keys(chatAttachmentsEdge).map((method) => [method, vi.fn()]);
  return serveEdge(chatAttachmentsEdge, { ...Object.fromEntries(others), ...handlers }, { deepChecks: false });
}

describe("the chat attachment channels", () => {
  // These sit on the edge of what is allowed: 200 asset ids, a range whose start is its end, 600
  // seconds. The 10,485,761 bytes pass as audio and are refused as MIDI below.
  it.each([
    ["attach", ["/music/song.mid", target]],
    ["availability", [ID, []]],
    ["availability", [ID, Array(200).fill(ID)]],
    ["bind", [ID, ID, [ID]]],
    ["ensure-local", [target, { assetId: ID, kind: "audio", byteLength: 10_485_761 }]],
    ["read-midi", [target, { bars: { start: 2, end: 2 } }]],
    ["parse-midi", [target, { merge: true }]],
    ["prepare-listening", [target, { warmOnly: true, maxSeconds: 600 }]],
  ])("%s takes %j", async (name, args) => {
    await expect(serve()(`chatattachments/${name}`, args)).resolves.toMatchObject({ ok: true });
  });

  // An issue starts with the argument's position and then the field: "1.chatId" is in the second
  // argument. The surplus `path` is reported as "1: ", because the strict object itself refuses it
  // and not one of its fields.
  it.each([
    ["attach", ["x".repeat(CHAT_ATTACHMENT_PATH_MAX_LENGTH + 1), target], "0: "],
    ["attach", ["/a.mid", { ...target, path: "/b.mid" }], "1: "],
    ["attach", ["/a.mid", { ...target, chatId: "c" }], "1.chatId: "],
    ["bind", [ID, ID, []], "2: "],
    ["unbind", [ID, ID, Array(6).fill(ID)], "2: "],
    ["availability", [ID, Array(201).fill(ID)], "1: "],
    [
      "ensure-local",
      [target, { assetId: ID, kind: "midi", byteLength: 10_485_761 }],
      "1.byteLength: byteLength is over the limit for this kind",
    ],
    ["read-midi", [target, { bars: { start: 2, end: 1 } }], "1.bars: bars.end must be ≥ bars.start"],
    ["parse-midi", [target, {}], "1.merge: "],
    ["prepare-listening", [target, { maxSeconds: 601 }], "1.maxSeconds: "],
  ])("%s refuses what is out of bounds", async (name, args, issue) => {
    await expect(serve()(`chatattachments/${name}`, args)).resolves.toMatchObject({
      ok: false,
      error: { code: "INVALID_REQUEST", issues: [expect.stringContaining(issue)] },
    });
  });

  it("tell the page which attachments are missing, and nothing that a channel doesn't declare", async () => {
    const fail = () => {
      throw new EdgeError({ code: "missing", message: "Gone", attachmentIds: [ID] });
    };
    // Both handlers throw the same error, but only `bind` declares the code "missing". There it
    // becomes an answer that the page can match; from `discard` it comes out as a plain rejection.
    const call = serve({ bind: fail, discard: fail });
    const client = createEdgeClient(
      chatAttachmentsEdge,
      () =>
        (name, ...args) =>
          call(name, args),
    );
    const refused = await client.bind(ID, ID, [ID]).catch((error) => error);
    expect(matchEdgeFailure(chatAttachmentMissing, refused)?.attachmentIds).toEqual([ID]);
    await expect(call("chatattachments/discard", [ID, ID])).rejects.toThrow("Gone");
  });
});
