/*
 * Provokes real failures of the engine and checks that each becomes a ProjectOpError with a
 * message, while faults of the program give undefined.
 */
import { expect, it } from "vitest";
import { applyProjectOperations } from "../engine.ts";
import type { ProjectOperation } from "../operationForms.ts";
import { testLane } from "../testing/lane.ts";
import { testSnapshot, testTrack, uuid } from "../testing/project.ts";
import { operationRefusal } from "./refusals.ts";

const synth = testSnapshot({ tracks: [testTrack(1, { deviceKind: "synth" })] });
const target = (param: string) => ({ kind: "instrument", trackId: uuid("a", 1), param }) as const;

/**
 * Gives back what was thrown instead of throwing it. If the engine accepts the operation, its
 * result comes back, which is no error, so the expectation of a refusal fails.
 */
function failure(operation: ProjectOperation): unknown {
  try {
    return applyProjectOperations(synth, [operation]);
  } catch (error) {
    return error;
  }
}

it.each<[string, ProjectOperation]>([
  ["a missing clip", { type: "clip.delete", clipId: uuid("c", 9) }],
  ["a lane that its track can't have", { type: "automation.lane.create", lane: testLane("tone", target("tone"), 0.5) }],
  ["a lane of no valid form", { type: "automation.lane.create", lane: testLane("", target("masterLevel"), 0.5) }],
])("takes %s for a refusal", (_, operation) => {
  expect(operationRefusal(failure(operation))).toMatchObject({ name: "ProjectOpError", message: expect.any(String) });
});

it("takes a fault of the program for none", () => {
  // A TypeError is an Error too, but its constructor is another, and that is what sets it apart
  // from the plain errors that count as refusals.
  expect(operationRefusal(new TypeError("x is undefined"))).toBeUndefined();
  expect(operationRefusal("broken")).toBeUndefined();
});
