/*
 * Sends requests through `serveEdge` with one mock standing in for the handlers, to pin down which
 * arguments reach a handler and which are refused before it. The fixtures are small valid requests
 * that the cases use as they are or spoil in one place. `call` clears the mock, serves a single
 * request and hands back the reply, so what the mock has recorded belongs to the latest call. The
 * last two tests skip the channels and parse with the schemas directly.
 */
import { describe, expect, it, vi } from "vitest";
import { type EdgeHandlers, serveEdge } from "../serveEdge.ts";
import { localProjectEvents } from "./assetTransfers.ts";
import { storedConflictContextSchema } from "./conflicts.ts";
import { localProjectEdge } from "./localProjectEdge.ts";

const snapshot = { projectId: "p", revision: 1, project: {}, tracks: [], clips: [] };
const mutation = { projectId: "p", ops: [], clientOpId: "c" };
/**
 * Three empty records are enough, because the schema asks only that each side and the meter be
 * records and doesn't look inside them.
 */
const basis = { before: {}, after: {}, meter: {} };
const restore = { kind: "history.restore", bases: [basis], direction: "undo" };
const step = { stepId: "s", runId: "r", operationId: "o", idempotencyKey: "k", confirmationRequired: false };
const context = { conflictedClientOpIds: [], reason: "r", occurredAt: 1 };
const reseed = { projectId: "p", snapshot, requestKey: "k", pending: "reapply" };
/**
 * The piano emoji takes two UTF-16 units, so 60 of them are exactly the 120 that a snippet may
 * have. The refused case adds "!" and comes to 121.
 */
const message = { projectId: "p", chatId: "c", messageId: "m", snippet: "🎹".repeat(60), at: 0 };
/** It is an operation, but no valid one. */
const halfOperation = { type: "clip.create" };

const answer = vi.fn((..._args: unknown[]) => "done");
/**
 * With `deepChecks` off, operations are checked only for their outer shape, which is why
 * `halfOperation` gets through unless a test passes true.
 */
function call(name: string, args: readonly unknown[], deepChecks = false) {
  answer.mockClear();
  // The handlers are built from the table's own keys, so a new channel is served here without a
  // change. The cast is needed because the mock's text is not the reply type that the channels
  // declare.
  const handlers = Object.fromEntries(Object.keys(localProjectEdge).map((method) => [method, answer]));
  const serve = serveEdge(localProjectEdge, handlers as unknown as EdgeHandlers<typeof localProjectEdge>, {
    deepChecks,
  });
  return serve(`localproject/${name}`, args);
}

describe("the local project channels", () => {
  it("are named after their operations", () => {
    const kebab = (method: string) => method.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    const channels = Object.entries(localProjectEdge);
    // The tables are spread into one object, where two channels under the same key would become
    // one without an error. The fixed count shows such a loss, and has to be changed whenever a
    // channel is added or removed.
    expect(channels).toHaveLength(78);
    for (const [method, { name }] of channels) expect(name).toBe(`localproject/${kebab(method)}`);
  });

  // These cases sit at the edge of what is allowed: no argument at all, a null title, a committed
  // revision of 0, an empty base URL.
  it.each([
    ["create-local-project", []],
    ["list-catalog-projects", [{ includeArchived: true }]],
    ["claim-next-outbox-entry", ["p"]],
    ["seed-project-state-if-absent", [snapshot]],
    ["apply-local-mutation", [{ ...mutation, ops: [halfOperation], guardPolicy: "latest" }]],
    ["apply-resolved-command", [{ projectId: "p", clientOpId: "c", command: restore }]],
    ["enqueue-chat-rename-command", [{ projectId: "p", chatId: "c", title: null }]],
    ["record-chat-user-message", [message]],
    ["reseed-from-cloud", [{ ...reseed, committed: [{ clientOpId: "c", revision: 0 }] }]],
    ["configure-asset-transfers", [{ apiBaseUrl: "" }]],
  ])("%s takes %j", async (name, args) => {
    expect(await call(name, args)).toEqual({ ok: true, data: "done" });
  });

  // An issue starts with the path to the bad value, counted from the argument list: `0.ops.0` is
  // the first operation of the first argument, `1.0` the first element of the second argument.
  // Where only the path is given, the rest of the text is zod's and isn't pinned.
  it.each([
    ["get-project-state", [""], "0: "],
    ["apply-local-mutation", [{ ...mutation, guardPolicy: "strict" }], "0.guardPolicy: "],
    ["apply-local-mutation", [{ ...mutation, ops: [{}] }], "0.ops.0: expected a ProjectOperation"],
    [
      "apply-local-mutation",
      [{ ...mutation, expectedWorkingGeneration: 1.5 }],
      "0.expectedWorkingGeneration: expected a WorkingGeneration, got 1.5",
    ],
    [
      "apply-resolved-command",
      [{ projectId: "p", clientOpId: "c", command: { ...restore, bases: [{ ...basis, meter: null }] } }],
      "0.command.bases.0: expected a history step basis",
    ],
    [
      "apply-resolved-command",
      [{ projectId: "p", clientOpId: "c", command: { ...restore, defaults: [] } }],
      "0.command.defaults: expected history restore defaults",
    ],
    [
      "confirm-operation",
      [{ ...mutation, source: "http" }],
      "0.remoteRevision: expected a ConfirmedRevision, got undefined",
    ],
    ["list-outbox-entries", ["p", ["sent"]], "1.0: "],
    ["mark-outbox-tombstoned", ["c", { kind: "clip.delete", clipId: "c", tombstonedAt: 1 }], "1.kind: "],
    ["set-conflict-context", ["p", { ...context, syncBlocked: "yes" }], "1.syncBlocked: "],
    ["preview-reseed", ["p", { ...snapshot, clips: null }], "1: expected an EngineProjectSnapshot"],
    ["reseed-from-cloud", [{ ...reseed, committed: [{ clientOpId: "c", revision: 1.5 }] }], "0.committed.0.revision: "],
    ["reseed-from-cloud", [{ ...reseed, committed: [{ clientOpId: "c", revision: -1 }] }], "0.committed.0.revision: "],
    ["update-agent-run", [{ runId: "r", lifecycle: "cancelled" }], "0.lifecycle: "],
    ["update-publication-attempt-state", [{ projectId: "p", attemptId: "a", state: "blocked" }], "0.state: "],
    ["enqueue-chat-rename-command", [{ projectId: "p", chatId: "c" }], "0.title: "],
    ["record-chat-user-message", [{ ...message, snippet: `${message.snippet}!` }], "0.snippet: "],
    ["mark-chat-viewed", [{ projectId: "p", chatId: "c", at: 1.5 }], "0.at: "],
    ["mark-chat-viewed", [{ projectId: "p", chatId: "c", at: -1 }], "0.at: "],
  ])("%s refuses what it doesn't know", async (name, args, issue) => {
    expect(await call(name, args)).toMatchObject({
      ok: false,
      error: { code: "INVALID_REQUEST", issues: [expect.stringContaining(issue)] },
    });
    // A refusal alone wouldn't show this: the handler must not have run on arguments that failed
    // the check.
    expect(answer).not.toHaveBeenCalled();
  });

  // Each case hides the same half operation in another place. For the catch-up it is in the second
  // entry, behind an empty list, so a check that stopped at the first entry would fail here.
  it.each([
    ["apply-local-mutation", [{ ...mutation, ops: [halfOperation] }]],
    ["apply-coalesced-local-mutation", [{ ...mutation, ops: [halfOperation], coalesceKey: "k" }]],
    ["confirm-operation", [{ ...mutation, ops: [halfOperation], remoteRevision: 1, source: "http" }]],
    [
      "apply-remote-catch-up",
      [{ projectId: "p", operations: [[], [halfOperation]].map((ops) => ({ ops, revision: 1, source: "http" })) }],
    ],
    ["create-agent-run-operation", [{ ...step, operations: [halfOperation] }]],
    [
      "apply-resolved-command",
      [
        {
          projectId: "p",
          clientOpId: "c",
          command: { kind: "meter.change", timeSignature: "3/4", followedBy: [halfOperation] },
        },
      ],
    ],
  ])("%s looks into operations only when it is told to", async (name, args) => {
    expect(await call(name, args)).toMatchObject({ ok: true });
    // The path starts at the operation's place in its list and leaves out the way to that list, so
    // even the one under `command.followedBy` is reported as `0.clip`.
    expect(await call(name, args, true)).toMatchObject({ error: { issues: [expect.stringMatching(/^0\.clip: /)] } });
  });

  it("hand on operations as they were sent, and only what they know", async () => {
    const operation = { type: "clip.delete", clipId: "11111111-2222-4333-8444-555555555555" };
    await call("apply-local-mutation", [{ ...mutation, ops: [operation], more: 1 }], true);
    // The unknown field `more` is gone, since zod's objects drop keys that they don't declare.
    expect(answer.mock.calls).toEqual([[{ ...mutation, ops: [operation] }]]);
    // `toEqual` would also accept a copy, so identity is compared separately: even with deep
    // checks on, the handler gets the very object that was sent and not a parsed one.
    expect(answer.mock.calls[0][0]).toHaveProperty(
      "ops.0",
      expect.toSatisfy((op) => op === operation),
    );
  });
});

// The broken snapshot turns into undefined instead of failing the whole parse, and `toEqual`
// treats an undefined field like an absent one, so the result equals the bare context.
it("reads a stored conflict whose snapshot is broken", () => {
  expect(storedConflictContextSchema.parse({ ...context, snapshot: { projectId: "p" } })).toEqual(context);
});

it("knows a transfer's two directions", () => {
  const { payload } = localProjectEvents.assetTransferProgress;
  const progress = { projectId: "p", assetId: "a", bytesTransferred: 1, byteLength: 2, transferState: "active" };
  expect(payload.safeParse({ ...progress, direction: "upload" }).success).toBe(true);
  // Only `direction` differs from the accepted payload, so nothing else can be the cause of the
  // failure.
  expect(payload.safeParse({ ...progress, direction: "sideways" }).success).toBe(false);
});
