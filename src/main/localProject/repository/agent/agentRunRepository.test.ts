/*
 * Tests the ledger of agent runs against a store from openTestStore, through both the repository
 * and direct SQL. Most tests start from openLedger, whose helpers add runs, steps and operations
 * with fixed times so that results can be compared exactly. They cover one turn from approval to
 * answer, the writes that are refused, the listing of open runs, the payload fingerprint and the
 * removal along with the project.
 */
import { randomUUID } from "node:crypto";
import { type ProjectOperation, workingGeneration } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { TRACK_ID } from "../../testing/projects.ts";
import { createLocalProject } from "../projects/createLocalProject.ts";

const PROJECTS = ["song", "other"];
const newName = (name: string): ProjectOperation => ({ type: "track.update", trackId: TRACK_ID, updates: { name } });

/** A ledger in which run "a" has a running step "a1". */
function openLedger() {
  const store = openTestStore();
  for (const projectId of PROJECTS) createLocalProject(store, { projectId });
  const { agentRuns, db } = store;
  // The defaults fit project "song" and run "a", so a test names only what differs. A second step
  // in the same run needs another ordinal, or it breaks a UNIQUE constraint.
  const createRun = (runId: string, projectId = "song", createdAt = 10) =>
    agentRuns.createRun({ runId, projectId, chatId: "chat", userMessageId: "question", createdAt });
  const createStep = (stepId: string, runId = "a", ordinal = 0) =>
    agentRuns.createStep({ stepId, runId, ordinal, attempt: 1, toolName: "edit_project", createdAt: 11 });
  const prepare = (operationId: string, stepId: string, { runId = "a", confirmationRequired = false } = {}) =>
    agentRuns.createOperation({
      operationId,
      runId,
      stepId,
      idempotencyKey: `key-${operationId}`,
      operations: [newName("Bass")],
      confirmationRequired,
      createdAt: 12,
    });
  createRun("a");
  createStep("a1");
  agentRuns.updateStep({ stepId: "a1", lifecycle: "running", updatedAt: 11 });
  return { db, agentRuns, createRun, createStep, prepare };
}

it("keeps a turn with a change that the user has to approve", () => {
  const { agentRuns, prepare } = openLedger();
  const operation = prepare("o", "a1", { confirmationRequired: true });
  // Asking for confirmation starts the operation at "pending". The fingerprint is matched only by
  // its form, 64 lowercase hex digits. Since toEqual compares the whole record, an extra field
  // holding null would fail here.
  expect(operation).toEqual({
    operationId: "o",
    runId: "a",
    stepId: "a1",
    idempotencyKey: "key-o",
    operations: [newName("Bass")],
    payloadFingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
    confirmationRequired: true,
    confirmationState: "pending",
    lifecycle: "prepared",
    createdAt: 12,
    updatedAt: 12,
  });
  // The step was last written at 11, so the 12 shows that creating the operation also stamped its
  // step and linked itself to it.
  expect(agentRuns.getStep("a1")).toMatchObject({ operationId: "o", updatedAt: 12 });
  agentRuns.updateStep({ stepId: "a1", lifecycle: "awaiting_confirmation" });
  expect(() => agentRuns.updateOperation({ operationId: "o", lifecycle: "committed" })).toThrow(
    "Confirmed agent run operation requires approval",
  );

  // Approval and commit arrive in a single update, which is accepted although the commit alone was
  // just refused.
  const approved = { lifecycle: "committed", confirmationState: "approved", receiptReference: "r" } as const;
  expect(agentRuns.updateOperation({ operationId: "o", ...approved })).toMatchObject(approved);
  const summary = {
    summary: "Done",
    outputWorkingGeneration: workingGeneration(2),
    affectedEntityReferences: ["track:1"],
  };
  agentRuns.updateStep({ stepId: "a1", lifecycle: "succeeded", ...summary });
  // Settlement moves separately from the lifecycle: a step that has succeeded can still be
  // attached, and keeps its summary and terminalAt.
  const step = agentRuns.updateStep({ stepId: "a1", settlementState: "attached", updatedAt: 20 });
  expect(step).toMatchObject({ ...summary, lifecycle: "succeeded", terminalAt: expect.any(Number), updatedAt: 20 });

  const ended = agentRuns.updateRun({
    runId: "a",
    lifecycle: "completed",
    endingWorkingGeneration: workingGeneration(2),
  });
  // A run that has ended still takes the id of its answer. Apart from that id and updatedAt, the
  // record must equal what the ending returned.
  const answered = agentRuns.updateRun({ runId: "a", assistantMessageId: "answer", updatedAt: 30 });
  expect(answered).toEqual({ ...ended, assistantMessageId: "answer", updatedAt: 30 });
  expect(agentRuns.updateRun({ runId: "a", assistantMessageId: "", updatedAt: 30 })).toEqual(answered);
  expect([agentRuns.listSteps("a"), agentRuns.listOperations("a")]).toEqual([[step], [agentRuns.getOperation("o")]]);
});

type Ledger = ReturnType<typeof openLedger>;

/**
 * Each case pairs a message with the writes that lead to it. Preparatory writes come first, and
 * the expected refusal belongs to the last one.
 */
const REFUSED: readonly [message: string, write: (ledger: Ledger) => unknown][] = [
  ["Agent run not found: x", ({ agentRuns }) => agentRuns.updateRun({ runId: "x" })],
  ["Agent run step not found: x", ({ agentRuns }) => agentRuns.updateStep({ stepId: "x" })],
  ["Agent run operation not found: x", ({ agentRuns }) => agentRuns.updateOperation({ operationId: "x" })],
  ["Agent run not found: x", ({ createStep }) => createStep("s", "x")],
  ["Agent run step not found: x", ({ prepare }) => prepare("o", "x")],
  ["Agent run has nonterminal steps: a", ({ agentRuns }) => agentRuns.updateRun({ runId: "a", lifecycle: "failed" })],
  [
    "Illegal agent run step lifecycle transition: running -> pending",
    ({ agentRuns }) => agentRuns.updateStep({ stepId: "a1", lifecycle: "pending" }),
  ],
  [
    "Illegal agent run step settlement transition: attached -> retryable_failure",
    ({ agentRuns }) => {
      // The first two moves are allowed by the settlement table; only going back from attached is
      // not.
      agentRuns.updateStep({ stepId: "a1", settlementState: "retryable_failure" });
      agentRuns.updateStep({ stepId: "a1", settlementState: "attached" });
      agentRuns.updateStep({ stepId: "a1", settlementState: "retryable_failure" });
    },
  ],
  [
    "Agent run step has nonterminal operation: a1",
    ({ agentRuns, prepare }) => {
      // The new operation is still "prepared", which is not an end, so its step can't succeed yet.
      prepare("o", "a1");
      agentRuns.updateStep({ stepId: "a1", lifecycle: "succeeded" });
    },
  ],
  [
    "Agent run step already has an operation: a1",
    ({ prepare }) => {
      prepare("o", "a1");
      prepare("p", "a1");
    },
  ],
  [
    "Agent run operation run does not match step: o",
    ({ createRun, prepare }) => {
      // Run "b" has to exist, so that the mismatch with the step's run is refused and not a
      // missing run.
      createRun("b");
      prepare("o", "a1", { runId: "b" });
    },
  ],
  [
    "Agent run operation receipt reference is write-once",
    ({ agentRuns, prepare }) => {
      prepare("o", "a1");
      agentRuns.updateOperation({ operationId: "o", lifecycle: "committed", receiptReference: "r" });
      agentRuns.updateOperation({ operationId: "o", receiptReference: "r" });
      agentRuns.updateOperation({ operationId: "o", receiptReference: "other" });
    },
  ],
  [
    "Illegal agent run operation lifecycle transition: canceled -> committed",
    ({ agentRuns, prepare }) => {
      prepare("o", "a1");
      agentRuns.updateOperation({ operationId: "o", lifecycle: "canceled" });
      agentRuns.updateOperation({ operationId: "o", lifecycle: "committed" });
    },
  ],
  [
    "Agent run step is terminal: a1",
    ({ agentRuns, prepare }) => {
      // running to canceled is a legal move and an end, after which the step takes no operation.
      agentRuns.updateStep({ stepId: "a1", lifecycle: "canceled" });
      prepare("o", "a1");
    },
  ],
  [
    "Agent run is terminal: a",
    ({ agentRuns, createStep }) => {
      // The step has to end first, because a run with a nonterminal step can't be ended.
      agentRuns.updateStep({ stepId: "a1", lifecycle: "canceled" });
      agentRuns.updateRun({ runId: "a", lifecycle: "canceled" });
      agentRuns.updateRun({ runId: "a", lifecycle: "canceled" });
      createStep("a2", "a", 1);
    },
  ],
  [
    "Cannot update nonterminal agent run step beneath terminal run: a1",
    ({ agentRuns, db }) => {
      // Plain SQL is needed to get here: updateRun refuses to end a run while a1 is still running.
      db.exec("UPDATE agent_runs SET lifecycle = 'interrupted'");
      agentRuns.updateStep({ stepId: "a1", summary: "?" });
    },
  ],
  ["UNIQUE constraint failed: agent_runs.run_id", ({ createRun }) => createRun("a")],
  ["FOREIGN KEY constraint failed", ({ createRun }) => createRun("b", "unknown")],
  ["UNIQUE constraint failed", ({ createStep }) => createStep("a2")],
  [
    "UNIQUE constraint failed",
    ({ agentRuns, createStep, prepare }) => {
      createStep("a2", "a", 1);
      prepare("o", "a1");
      // The operation id and the step are both new, so only the idempotency key collides with the
      // one that prepare derived for "o".
      const operation = { operationId: "p", runId: "a", stepId: "a2", operations: [newName("Bass")] };
      agentRuns.createOperation({ ...operation, idempotencyKey: "key-o", confirmationRequired: false });
    },
  ],
];

it("refuses what doesn't fit the ledger", () => {
  const ledger = openLedger();
  for (const [message, write] of REFUSED) {
    // The refusal also takes back what led up to it.
    const attempt = ledger.db.transaction(() => write(ledger));
    // A string given to toThrow matches any part of the message, so a bare "UNIQUE constraint
    // failed" fits whichever columns clash. The second argument of expect names the failing case.
    // All cases share one ledger and can reuse ids such as "o" because every refusal is rolled
    // back.
    expect(attempt, message).toThrow(message);
  }
});

it("lists the runs that are still going on, the oldest first", () => {
  const { agentRuns, createRun } = openLedger();
  createRun("c", "other", 5);
  createRun("b", "other", 10);
  createRun("d", "other", 1);
  // "d" is the oldest, created at 1, but has ended and so must be missing from every list.
  agentRuns.updateRun({ runId: "d", lifecycle: "completed" });
  const idsOf = (projectId?: string) => agentRuns.listNonterminalRuns(projectId).map(({ runId }) => runId);
  // "c" was created at 5, "a" and "b" both at 10. With that tie, "a" is expected first. Without a
  // project id the list spans both projects.
  expect([idsOf(), idsOf("song"), idsOf("other")]).toEqual([["c", "a", "b"], ["a"], ["c", "b"]]);
});

it("knows the operations that were approved from all others", () => {
  const { agentRuns, db, createStep } = openLedger();
  // Every call uses fresh random ids and a new step, since a step holds one operation. Equal
  // fingerprints therefore show that the ids don't enter into them. Counting the existing steps
  // gives the next free ordinal: 1 for the first call, as a1 has 0.
  const fingerprintOf = (...operations: ProjectOperation[]) => {
    const ids = { operationId: randomUUID(), stepId: randomUUID(), idempotencyKey: randomUUID() };
    createStep(ids.stepId, "a", agentRuns.listSteps("a").length);
    const input = { ...ids, runId: "a", operations, confirmationRequired: true };
    return agentRuns.createOperation(input).payloadFingerprint;
  };
  const [bass, lead] = [newName("Bass"), newName("Lead")];
  // The same operation with its top-level keys in reverse order: updates, trackId, type. Key order
  // must not alter the fingerprint, whereas the order of the operations must.
  const turned = Object.fromEntries(Object.entries(bass).reverse()) as ProjectOperation;
  expect(fingerprintOf(turned, lead)).toBe(fingerprintOf(bass, lead));
  expect(fingerprintOf(lead, bass)).not.toBe(fingerprintOf(bass, lead));
  expect(() => fingerprintOf({ type: "track.delete" } as ProjectOperation)).toThrow();

  const rewrite = (change: string) => db.exec(`UPDATE agent_run_operations SET operations_json = ${change}`);
  // Adds a space after commas that precede a quote. The text differs but parses to the same value,
  // so reading must still accept it.
  rewrite(`replace(operations_json, ',"', ', "')`);
  // The two comparisons above created two operations each; the call that threw added none.
  expect(agentRuns.listOperations("a")).toHaveLength(4);
  for (const [change, fault] of [
    ["replace(operations_json, 'Bass', 'Base')", "fingerprint mismatch"],
    [`replace(operations_json, '"version":1', '"version":2')`, "expected version 1"],
    [`'{"operations":[{}],"version":1}'`, "invalid operations"],
    ["'{'", "malformed JSON"],
    ["x'00'", "expected JSON string"],
  ]) {
    // The rewrites build on each other: "Base" is still stored when the version becomes 2, yet the
    // version is what gets reported, so it is checked before the fingerprint. The last three
    // replace the whole payload, ending with a blob in place of text.
    rewrite(change!);
    expect(() => agentRuns.listOperations("a")).toThrow(`Invalid agent operation payload: ${fault}`);
  }
});

it("goes with its project", () => {
  const { agentRuns, db, prepare } = openLedger();
  prepare("o", "a1");
  // Only the catalog row is deleted by hand. The run, its step and its operation have to disappear
  // with it, and the getters answer null for what is gone.
  db.exec("DELETE FROM local_project_catalog WHERE project_id = 'song'");
  expect([agentRuns.getRun("a"), agentRuns.getStep("a1"), agentRuns.getOperation("o")]).toEqual([null, null, null]);
});
