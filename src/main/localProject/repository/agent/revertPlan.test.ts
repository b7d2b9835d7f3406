/*
 * Plays three generated turns of edits on a small song, then takes them back one at a time by
 * force in each of the six orders, and expects the content of the song from before them. playTurns
 * yields a receipt for each turn that did something, together with the project after all of them.
 * takeBack feeds these to planRevert in the order asked for, along with the growing list of what
 * was undone before. An order in which a revert is rejected proves nothing and is passed over.
 */
import { historyMeterOf } from "@corvane/agent";
import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  operationRefusal,
  type ProjectOperation,
  workingGeneration,
} from "@corvane/project-ops";
import { projectContent } from "@corvane/project-ops/testing/projectContent.ts";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { buildLocalMutationReceipt } from "../../mutationReceipt.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { type EditWish, editWishes, makeEdit } from "../../testing/generatedEdits.ts";
import { PROJECT_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { planRevert, type ResolvedReceipt } from "./revertPlan.ts";
import type { UndoneReceipt } from "./withoutUndone.ts";

const ORDERS = ["012", "021", "102", "120", "201", "210"].map((order) => [...order].map(Number));

const VOICE_ID = testId(4);
const plain = { colorIndex: 0, instrumentSource: {} };
const synth = { ...plain, deviceKind: "synth", instrumentId: "Saw Wave", presetId: "Saw Wave" } as const;
const song = testSnapshot({
  tracks: [
    testTrack({ ...synth, name: "Bass" }),
    testTrack({ ...plain, id: VOICE_ID, name: "Voice", trackKind: "audio", orderIndex: 1 }),
    testTrack({ ...synth, id: testId(7), name: "Lead", orderIndex: 2 }),
  ],
  clips: [
    testClip({ ravoscript: "N: C4 @1:1 → 1\nN: E4 @1:2 → 1\nN: G4 @1:3 → 1" }),
    testClip({ id: testId(6), name: "Verse", startBeat: 8 }),
    testAudioClip(9, { id: testId(5), trackId: VOICE_ID }),
  ],
});

/** What each turn did, one after the other, and the project after all of them. */
function playTurns(wishes: readonly (readonly EditWish[])[]) {
  let ids = 1000;
  let live = song;
  const receipts = wishes.flatMap((wish, index): ResolvedReceipt[] => {
    const before = live;
    const ops = wish.flatMap((one): ProjectOperation[] => {
      // Made on what the edits before it left, so live has to move on within the turn.
      const op = makeEdit(live, one, () => testId(++ids));
      try {
        if (op) live = applyProjectOperations(live, [op]).snapshot;
      } catch (error) {
        // A refused edit leaves live as it was and drops out of the turn; other errors fail the
        // test.
        if (operationRefusal(error)) return [];
        throw error;
      }
      return op ? [op] : [];
    });
    if (ops.length === 0) return [];
    // The whole turn is applied again from its start, so that one receipt covers all its edits.
    const result = applyProjectOperations(before, ops);
    live = result.snapshot;
    const generations = { base: workingGeneration(index), resulting: workingGeneration(index + 1) };
    const receipt = buildLocalMutationReceipt(before, result, generations);
    const meter = historyMeterOf(before, live);
    return [{ reference: `turn ${index}`, localSequence: index, receipt, inverse: receipt.revert, meter }];
  });
  return { receipts, live };
}

/** One after the other; undefined when one can't be. */
function takeBack(
  receipts: readonly ResolvedReceipt[],
  live: EngineProjectSnapshot,
): EngineProjectSnapshot | undefined {
  const undone: UndoneReceipt[] = [];
  const request = {
    projectId: PROJECT_ID,
    clientOpId: "revert",
    canonicalReceiptReferences: [],
    mode: "force",
  } as const;
  let left = live;
  for (const receipt of receipts) {
    try {
      const plan = planRevert(left, [receipt], undone, request);
      if (plan.status === "conflict") throw new Error("Nothing is asked before a forced revert");
      if (plan.operations.length > 0) left = applyProjectOperations(left, plan.operations).snapshot;
    } catch (error) {
      // Only a rejection ends the order quietly. The error thrown above for a conflict is caught
      // here too, but goes on to fail the test.
      if (error instanceof AgentRevertRejectedError) return undefined;
      throw error;
    }
    // Counted before the push, so three receipts get 10, 11 and 12, rising in the order of
    // undoing.
    undone.push({ ...receipt, undoneAt: 10 + undone.length, goneBefore: [] });
  }
  return left;
}

it("leads back to the start in whatever order three turns are taken back", async () => {
  const turn = fc.array(editWishes, { minLength: 1, maxLength: 4 });
  const property = fc.property(fc.tuple(turn, turn, turn), (wishes) => {
    const { receipts, live } = playTurns(wishes);
    for (const order of ORDERS) {
      const left = takeBack(
        order.flatMap((index) => receipts[index] ?? []),
        live,
      );
      // The order stands on both sides only so that a failure shows which one it was.
      if (left) expect([order, projectContent(left)]).toEqual([order, projectContent(song)]);
    }
  });
  // The fixed seed brings the same turns on every run; ORDERS in the environment changes how many
  // are tried.
  await fc.assert(property, { numRuns: Number(process.env.ORDERS ?? 60), seed: 1 });
});
