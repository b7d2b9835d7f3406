/*
 * Drives createAgentRunToolPort with hand-made project ports and recorders, and checks which
 * receipt or error comes out and how the ledger is told. The tests share one request, which
 * expects generation 3 and carries the id "call". A port plays an edit made by somebody else by
 * reporting generation 4, either from the start or once the question has been answered. The later
 * tests change their maps while the question is open, so the order of calls within a test matters.
 */
import { type ProjectMutationReceipt, WorkingGenerationConflictError } from "@corvane/page/project/core";
import { workingGeneration } from "@corvane/project-ops";
import { expect, it, vi } from "vitest";
import type { AgentRunRecorder } from "../runs/agentRunRecorder.ts";
import { createAgentRunToolPort } from "./agentRunToolPort.ts";
import type { DestructiveOperationClassification } from "./destructiveOperations.ts";
import type { ProjectToolPort } from "./projectToolPort.ts";

const receipt = { clientOpId: "call" } as ProjectMutationReceipt;
const request = {
  operations: [{ type: "project.update" as const, updates: { tempo: 99 } }],
  expectedWorkingGeneration: workingGeneration(3),
  clientOpId: "call",
};

/**
 * The ledger given by a test overrides the defaults, which accept everything. A test whose
 * operations destroy something has to bring its own answers to the confirmation.
 */
function setUp(toolName: string, port: Partial<ProjectToolPort>, ledger: Partial<AgentRunRecorder> = {}) {
  const recorder = {
    createOperation: vi.fn(),
    recordCommittedOperation: vi.fn(async () => {}),
    cancelOperation: vi.fn(async () => {}),
    ...ledger,
  };
  const options = { port: port as ProjectToolPort, recorder: recorder as unknown as AgentRunRecorder, toolName };
  return { ...createAgentRunToolPort({ ...options, runId: "run", stepId: "call" }), recorder };
}

it("brings a recording home when the project was edited in the meantime, and leaves other conflicts to the agent", async () => {
  const present = workingGeneration(4);
  const port = {
    getWorkingGeneration: () => present,
    // Null says that the change did not land, which is what lets the operation be canceled below.
    replayProjectMutation: async () => null,
    applyProjectOperations: vi.fn(async ({ expectedWorkingGeneration }) => {
      if (expectedWorkingGeneration === present) return receipt;
      throw new WorkingGenerationConflictError(expectedWorkingGeneration, present);
    }),
  };
  const recording = setUp("request_media_action", port);
  expect(await recording.applyProjectOperations(request)).toBe(receipt);
  expect(recording.recorder.createOperation).toHaveBeenCalledOnce();
  // Both sends carry the same id though the expected generation went from 3 to 4, so a replay by
  // that id covers either of them.
  expect(port.applyProjectOperations.mock.calls.map(([sent]) => sent.clientOpId)).toEqual(["call", "call"]);

  const edit = setUp("edit_project", port);
  await expect(edit.applyProjectOperations(request)).rejects.toThrow(WorkingGenerationConflictError);
  expect(edit.recorder.cancelOperation).toHaveBeenCalledOnce();
});

it("never calls a change a failure that stands", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const isFull = async () => {
    throw new Error("The disk is full");
  };
  // Recording fails twice here: once after the commit and once more in the error path. The second
  // failure is just logged, and the receipt still comes back.
  const unrecorded = setUp(
    "edit_project",
    { applyProjectOperations: async () => receipt },
    { recordCommittedOperation: isFull },
  );
  expect(await unrecorded.applyProjectOperations(request)).toBe(receipt);

  const answerLost = { applyProjectOperations: isFull, replayProjectMutation: async () => receipt };
  const found = setUp("edit_project", answerLost);
  expect(await found.applyProjectOperations(request)).toBe(receipt);
  // Once, because applying threw before the first recording was reached; the replayed receipt is
  // what gets recorded.
  expect(found.recorder.recordCommittedOperation).toHaveBeenCalledOnce();

  // Nobody can say, so the ledger keeps it open.
  const unknown = setUp("edit_project", { applyProjectOperations: isFull, replayProjectMutation: isFull });
  // The replay fails too, so the error of the change itself is thrown on.
  await expect(unknown.applyProjectOperations(request)).rejects.toThrow("The disk is full");
  expect(unknown.recorder.cancelOperation).not.toHaveBeenCalled();
});

it("goes on when less is rewritten than the user has agreed to", async () => {
  // A new time signature together with new clip text is what makes the port ask the user.
  const toWaltz = (...clipIds: readonly string[]) => [
    { type: "project.update" as const, updates: { timeSignature: "3/4" } },
    ...clipIds.map((clipId) => ({ type: "clip.update" as const, clipId, patch: { ravoscript: "N: C4 @1:1 → 1" } })),
  ];
  let present = workingGeneration(3);
  const port = {
    getSnapshot: () => ({ entities: { tracks: new Map(), clips: new Map() } }) as never,
    getWorkingGeneration: () => present,
    applyProjectOperations: vi.fn(async () => receipt),
  };
  const ledger = {
    approveOperationConfirmation: async () => {},
    requestOperationConfirmation: async () => {
      // Moving the generation while the question is open is what makes the port call for a new
      // plan.
      present = workingGeneration(4);
      return "approved" as const;
    },
  };
  // The user agreed to the time signature and two clips. The new plan has the same time signature
  // and one of those clips, a subset, so it goes through without a second question.
  const operations = toWaltz("verse");
  await setUp("edit_project", port, ledger).applyProjectOperations(
    { ...request, operations: toWaltz("verse", "deleted meanwhile") },
    async () => ({ operations, expectedWorkingGeneration: present }),
  );
  expect(port.applyProjectOperations).toHaveBeenCalledWith(expect.objectContaining({ operations }));
});

it("deletes no other track or clip than the user was asked about, whatever has got that one's name or place meanwhile", async () => {
  const deletionOf = (trackId: string) => [{ type: "track.delete" as const, trackId }];
  let present = workingGeneration(3);
  let broughtMeanwhile: string | undefined;
  const names = new Map([["old", { name: "Bass" }]]);
  // Four clips lie on "old" and Kick on "new", so the question counts 4 and names the first three.
  const clips = new Map(
    ["Hook", "Verse", "Take 1", "Take 2", "Kick"].map((name) => [
      name,
      { id: name, name, trackId: name === "Kick" ? "new" : "old" },
    ]),
  );
  const port = {
    getSnapshot: () => ({ entities: { tracks: names, clips } }) as never,
    getWorkingGeneration: () => present,
    replayProjectMutation: async () => null,
    applyProjectOperations: vi.fn(async ({ expectedWorkingGeneration }) => {
      if (expectedWorkingGeneration === present) return receipt;
      throw new WorkingGenerationConflictError(expectedWorkingGeneration, present);
    }),
  };
  const ledger = {
    approveOperationConfirmation: async () => {},
    requestOperationConfirmation: async (_: unknown, { details }: DestructiveOperationClassification) => {
      expect(details).toEqual([`Delete track ${names.get("old")!.name} with 4 clips: Hook, Verse, Take 1, …`]);
      // Now "new" bears the name the user was shown. A comparison by name would let the wrong
      // track go.
      names.set("old", { name: "Old bass" }).set("new", { name: "Bass" });
      if (broughtMeanwhile) clips.set(broughtMeanwhile, { ...clips.get(broughtMeanwhile)!, trackId: "old" });
      present = workingGeneration(4);
      return "approved" as const;
    },
  };
  const edit = (trackId: string) =>
    setUp("edit_tracks", port, ledger).applyProjectOperations(
      { ...request, operations: deletionOf("old") },
      async () => ({ operations: deletionOf(trackId), expectedWorkingGeneration: present }),
    );
  await expect(edit("new")).rejects.toThrow(WorkingGenerationConflictError);
  // The call before left the generation at 4. Setting it back makes the next question start from
  // the project the request expects; the swapped names stay.
  present = workingGeneration(3);
  expect(await edit("old")).toBe(receipt);

  present = workingGeneration(3);
  // The track's id is still the approved one, but Kick joins it after the question. That makes 5
  // clips where the user was told of 4, and the call is refused.
  broughtMeanwhile = "Kick";
  await expect(edit("old")).rejects.toThrow(
    /changed since the user was asked.* \(Delete track Old bass with 5 clips: /,
  );
});
