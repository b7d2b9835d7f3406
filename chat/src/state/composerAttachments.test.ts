/*
 * Exercises the attachment store and the composer decisions against a stubbed desktop bridge.
 * Attach calls stay pending until a test settles them through the attaching array, and discards
 * are recorded in discarded. The store is bound anew before each test and unbound after it, and
 * the helpers read its current state each time they are called.
 */
import type { ChatAttachmentData } from "@corvane/agent-contracts";
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  composerAttachmentsSlice,
  composerAttachmentsStore,
  selectComposerAttachments,
} from "./composerAttachmentsSlice.ts";
import {
  canSendComposerMessage,
  composerAttachmentsState,
  decideComposerSendAction,
  decideComposerSteerAction,
  sendObstacle,
} from "./composerDecisions.ts";

const target = { projectId: "song", chatId: "chat" };
let unbind: () => void;
/** The main process's answers: each test decides when a file is ready. */
let attaching: { id: string; ready(): void; fail(code: string): void }[] = [];
let discarded: unknown[] = [];

beforeEach(() => {
  [attaching, discarded] = [[], []];
  globalThis.corvaneDesktop = {
    chatAttachments: {
      // Discards answer at once and note the attachment id, while any other channel is treated as
      // an attach call that hangs until ready or fail is called.
      async invoke(channel: string, ...args: unknown[]) {
        if (channel === "chatattachments/discard") return { ok: true, data: void discarded.push(args[1]) };
        const { attachmentId: id } = args[1] as { attachmentId: string };
        return new Promise((resolve) => {
          // A failure resolves with ok: false instead of rejecting, which is how the bridge
          // reports errors.
          const fail = (code: string) => resolve({ ok: false, error: { code, message: code } });
          attaching.push({ id, fail, ready: () => resolve({ ok: true, data: dataOf(id) }) });
        });
      },
    },
  } as never;
  unbind = composeStoreSlices(composerAttachmentsSlice).bind();
});
afterEach(() => {
  unbind();
  globalThis.corvaneDesktop = undefined;
});

const actions = () => composerAttachmentsStore.getState();
const chips = () => selectComposerAttachments(actions().composerAttachmentsByChatId, "chat");
/**
 * Failed chips show their error code in place of the status, so one array can check both.
 */
const states = () => chips().map((chip) => (chip.status === "error" ? chip.error : chip.status));
const dataOf = (attachmentId: string) => ({ attachmentId, fileName: "a.mid", kind: "midi" }) as ChatAttachmentData;
const files = (count: number) => Array.from({ length: count }, () => ({ name: "a.mid", size: 1, path: "/a.mid" }));

it("takes five files, not counting those that failed", async () => {
  const adding = actions().addFiles(target, files(6));
  // The chips are there before addFiles has finished, so this needs no await.
  expect(states()).toEqual([...Array(5).fill("preparing"), "too_many"]);
  await vi.waitFor(() => expect(attaching).toHaveLength(5));
  expect(canSendComposerMessage("Listen", chips())).toBe(false);
  attaching[0].fail("failed_to_parse");
  for (const file of attaching.slice(1)) file.ready();
  await adding;
  // Four ready files leave one slot. The first file takes it, a.txt fails on its type before its
  // huge size is looked at, and b.mid finds no room, which is checked before its absent path. The
  // call isn't awaited because nobody answers the attach of the first file.
  void actions().addFiles(target, [...files(1), { name: "a.txt", size: 1e12 }, { name: "b.mid", size: 1 }]);
  expect(states()).toEqual([
    "failed_to_parse",
    ...Array(4).fill("ready"),
    ...["too_many", "preparing", "unsupported_type", "too_many"],
  ]);
});

it("has the main process drop what was removed while it was being prepared", async () => {
  const adding = actions().addFiles(target, files(1));
  await vi.waitFor(() => expect(attaching).toHaveLength(1));
  const [{ id, ready }] = attaching;
  actions().removeAttachment("chat", id);
  // Nothing is discarded yet: a chip in preparation holds no data. The discard follows when the
  // attach call answers and finds its chip gone.
  expect(discarded).toEqual([]);
  ready();
  await adding;
  await vi.waitFor(() => expect(discarded).toEqual([id]));
  expect(actions().composerAttachmentsByChatId.size).toBe(0);
});

it("puts a message's files back before the newer ones, as far as there is room", () => {
  actions().restoreAttachments(target, ["1", "2", "3"].map(dataOf));
  expect([composerAttachmentsState(chips()), canSendComposerMessage("", chips())]).toEqual(["ready", true]);
  expect(sendObstacle(chips())).toBeUndefined();
  // File 3 is already there and is skipped. Three ready files leave two slots, so 4 and 5 come
  // back ready and 6 fails with too_many.
  actions().restoreAttachments(target, ["3", "4", "5", "6"].map(dataOf));
  expect(states()).toEqual(["ready", "ready", "too_many", "ready", "ready", "ready"]);
  expect(sendObstacle(chips())).toBe("Remove the files that can't be used, then send");
  expect(chips().map(({ attachmentId }) => attachmentId)).toEqual(["4", "5", "6", "1", "2", "3"]);
  actions().removeAttachment("chat", "6");
  // File 6 failed but still held its data, so removing it has to discard that data.
  expect(discarded).toEqual(["6"]);
});

it.each([
  [{}, "send", "send"],
  [{ hasText: false }, "noop", "noop"],
  [{ isAssistantBusy: true, isAtConcurrentCap: true }, "queue", "steer"],
  [{ isAtConcurrentCap: true }, "noop", "noop"],
  [{ isContextFull: true, isAssistantBusy: true }, "context-full", "context-full"],
  [{ authError: true, isContextFull: true }, "noop", "noop"],
])("decides what Enter does, alone and with the modifier: %j", (situation, alone, withModifier) => {
  // Each row names just what differs from an idle chat with text in the composer.
  const idle = { authError: false, isContextFull: false, isAssistantBusy: false, isAtConcurrentCap: false };
  const now = { ...idle, hasText: true, ...situation };
  expect([decideComposerSendAction(now), decideComposerSteerAction(now)]).toEqual([alone, withModifier]);
});
