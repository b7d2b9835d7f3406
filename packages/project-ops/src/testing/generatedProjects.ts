/*
 * Generates projects and batches of operations for property tests with fast-check. What is
 * generated is a wish, types with lists of numbers, because an operation can only be made once the
 * project it acts on is known. Applying a wish turns each entry into operations against the state
 * reached so far and keeps those that the engine takes; a random project is the fixed sketch after
 * such a wish. Shrinking works on the wish, so a smaller case is made afresh.
 */
import * as fc from "fast-check";
import { applyProjectOperations, type ProjectMutationResult } from "../engine.ts";
import { type ProjectOperation, type ProjectOperationType, projectOperationSchemaBase } from "../operationForms.ts";
import type { EngineProjectSnapshot } from "../records.ts";
import { clipsCollide } from "../restore/freeSlots.ts";
import { operationRefusal } from "../restore/refusals.ts";
import { projectOperationSchema } from "../schema.ts";
import { testAudioClip } from "./audioClips.ts";
import { choicesFrom } from "./choices.ts";
import { makeOperations } from "./generatedOperations.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./project.ts";

/**
 * Read from the schema's own options, so a new form of operation joins the tests without being
 * listed here.
 */
export const OPERATION_TYPES: readonly ProjectOperationType[] = projectOperationSchemaBase.options.map(
  (form) => form.shape.type.value,
);

/** A wish for a batch: kinds of operations, and what each makes its choices by. */
type BatchWish = readonly { readonly type: ProjectOperationType; readonly numbers: readonly number[] }[];

export function batchWishes(maxLength = 6, types = OPERATION_TYPES): fc.Arbitrary<BatchWish> {
  // Sixteen bits are as many as choices.some looks at in a mask. A maker that needs more numbers
  // than the list has starts again from its beginning.
  const numbers = fc.array(fc.nat({ max: 0xff_ff }), { minLength: 8, maxLength: 24 });
  return fc.array(fc.record({ type: fc.constantFrom(...types), numbers }), { minLength: 1, maxLength });
}

/** A project with something of everything, edited at random. */
export function projects(): fc.Arbitrary<EngineProjectSnapshot> {
  return batchWishes(12).map((wish) => applyWish(sketch(), wish)?.snapshot ?? sketch());
}

/** What comes of a wish: the operations that the engine takes, as one batch. None when it takes none. */
export function applyWish(snapshot: EngineProjectSnapshot, wish: BatchWish): ProjectMutationResult | undefined {
  // Stays undefined until a first entry is taken, which is how the caller learns that none was.
  let result: ProjectMutationResult | undefined;
  for (const { type, numbers } of wish) {
    const made = makeOperations(type, result?.snapshot ?? snapshot, choicesFrom(numbers));
    // The whole batch is run again from the original snapshot, so the result describes one batch
    // and not a chain of them. If the second of three entries is refused, the third is made from
    // the state after the first and tried together with the first alone.
    result = tryOperations(snapshot, [...(result?.appliedOps ?? []), ...made]) ?? result;
  }
  return result;
}

function tryOperations(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): ProjectMutationResult | undefined {
  const valid = operations.map((operation) => projectOperationSchema.safeParse(operation));
  // One malformed operation turns down the whole attempt, including the operations that were taken
  // before it.
  if (operations.length === 0 || !valid.every(({ success }) => success)) return undefined;
  try {
    return applyProjectOperations(
      snapshot,
      valid.map(({ data }) => data!),
    );
  } catch (error) {
    // A refusal is an expected answer to a random operation. Any other error goes on to the test,
    // so that a crash in the engine is not mistaken for one.
    if (operationRefusal(error)) return undefined;
    throw error;
  }
}

/** Whether clips lie over one another, as only a change of tempo or an accepted proposal can leave them. */
export function hasOverlaps({ clips }: EngineProjectSnapshot): boolean {
  // Each clip also meets itself here, so this relies on clipsCollide not counting a clip as
  // colliding with itself.
  return clips.some((clip) => clips.some((other) => clipsCollide(clip, other)));
}

/**
 * Built anew on each call. Clips lie end to end without overlapping: 1 and 2 on the lead at beats
 * 0 and 4, 4 and 5 on the voice likewise, so the crossfade leads into the clip that follows.
 */
function sketch(): EngineProjectSnapshot {
  const [lead, drums, voice] = [uuid("a", 1), uuid("a", 2), uuid("a", 3)];
  const proposal = { provisionalRavoscript: "N: C5 @1:1 → 1", provisionalBaseVersion: null };
  return testSnapshot({
    tracks: [
      testTrack(1, {
        name: "Lead",
        colorIndex: 0,
        presetId: "Saw Wave",
        instrumentId: "Saw Wave",
        deviceKind: "synth",
        instrumentSource: { synthPatch: { filter: { cutoffHz: 800 } } },
        effects: {
          insertOrder: ["filter", "delay"],
          filter: { enabled: true, q: 20 },
          delay: { enabled: true, wet: 0.2 },
        },
      }),
      testTrack(2, {
        name: "Bass",
        colorIndex: 0,
        deviceKind: "drums",
        instrumentId: "Tr808",
        presetId: "Tr808:default",
        instrumentSource: {},
        ...proposal,
      }),
      testTrack(3, { name: "Voice", colorIndex: 0, trackKind: "audio", volume: 0.5, instrumentSource: {} }),
    ],
    clips: [
      testClip(1, { name: "Verse", ravoscript: "N: C4 @2:1 → 1", ...proposal }),
      testClip(2, { name: "Chorus" }),
      testClip(3, { trackId: drums, startBeat: 0 }),
      testAudioClip(
        4,
        { crossfadeToNext: { nextClipId: uuid("c", 5), durationSeconds: 0.5 } },
        { trackId: voice, startBeat: 0 },
      ),
      testAudioClip(5, {}, { trackId: voice, startBeat: 4 }),
    ],
    automationLanes: [
      {
        id: "cutoff",
        trackId: lead,
        target: { kind: "effect", trackId: lead, slot: 0, param: "cutoffHz" },
        points: [],
      },
      { id: "gain", trackId: null, target: { kind: "master", param: "gain" }, points: [{ timeBeats: 0, value: 0 }] },
    ],
  });
}
