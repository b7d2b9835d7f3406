// What one edit costs the page in a large project: from the gesture to the views that show it, and from the store's
// answer to the views that follow it. The store's own work is left out: its answer is ready before the edit begins.
import {
  applyProjectOperations,
  buildProjectProjectionPatch,
  confirmedRevision,
  nextWorkingGeneration,
  type ProjectOperation,
  projectionChangeFromMutation,
  workingGeneration,
} from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH, normalizeTrackEffects } from "@corvane/sound-catalog";
import { getAppView, subscribeAppView } from "../src/appState/appView.ts";
import { adoptAuthoritativeState } from "../src/project/core/adoption/adoptTransition.ts";
import { submitClipScriptUpdate } from "../src/project/core/commands/clipCommands.ts";
import { startProjectSession } from "../src/project/core/projectSession.ts";
import { bindPageState } from "../src/project/core/testing/pageState.ts";
import { testClip, testId, testProject, testTrack } from "../src/project/core/testing/projects.ts";

const MAX_MEDIAN_MS = 4;
const EDITS = 300;
/**
 * Twenty notes over five groups of four: step 0 lands at 1:1, step 5 at 2:2 and step 19 at 5:4.
 */
const NOTES = Array.from({ length: 20 }, (_, step) => `N: C4 @${1 + (step >> 2)}:${1 + (step % 4)} → 0.5`).join("\n");

const projectId = testId(1);
const tracks = Array.from({ length: 100 }, (_, index) =>
  testTrack(1000 + index, {
    effects: normalizeTrackEffects({}),
    instrumentSource: { synthPatch: DEFAULT_SYNTH_PATCH },
    presetId: "Saw Wave",
  }),
);
/**
 * The remainder picks the track and the quotient the place on it: clip 250 goes to track 1050 and
 * starts at beat 40. Each track gets 50 clips end to end, from beat 0 to 1000, with no overlap.
 */
const clips = Array.from({ length: 5000 }, (_, index) =>
  testClip(10_000 + index, 1000 + (index % 100), {
    startBeat: Math.floor(index / 100) * 20,
    lengthBeats: 20,
    ravoscript: NOTES,
  }),
);

/**
 * The store's side of the exchange. Each call of answerTo moves both variables on by one edit, and
 * the next answer builds on them.
 */
let snapshot = testProject(projectId, tracks, clips);
let generation = workingGeneration(1);
let answer: unknown;
// Whatever is invoked resolves with the value that answer has at that moment, so the loop has to
// set it before it submits an edit.
globalThis.corvaneDesktop = {
  localProject: { invoke: async () => ({ ok: true, data: answer }), on: () => () => {} },
} as never;
bindPageState();
const session = startProjectSession(projectId);
const start = performance.now();
const state = {
  projectId,
  confirmedRevision: confirmedRevision(5),
  workingGeneration: generation,
  updatedAt: 0,
};
adoptAuthoritativeState(session, { ...state, confirmedSnapshot: snapshot, workingSnapshot: snapshot }, "boot");
console.log(`Opened in ${(performance.now() - start).toFixed(1)} ms`);

let views = 0;
subscribeAppView(() => {
  views += 1;
});
const toShow: number[] = [];
const toFollow: number[] = [];
for (let edit = 0; edit < EDITS; edit += 1) {
  // 37 shares no factor with 5,000, so the 300 edits reach 300 different clips: edit 136 gives
  // 5,032 and takes clip 32.
  const clipId = clips[(edit * 37) % clips.length].id;
  const { version: expectedVersion = workingGeneration(1) } = getAppView().entities.clips.get(clipId) ?? {};
  const ravoscript = `${NOTES}\nN: E4 @1:1 → ${1 + edit}`;
  // Prepared before the clock starts. The clone keeps the page from sharing objects with the
  // snapshot held here.
  answer = structuredClone(answerTo({ type: "clip.update", clipId, patch: { ravoscript } }));

  const begun = performance.now();
  // Not awaited yet: the next line reads the clock as soon as the synchronous part returns, and
  // the await after it covers the answer.
  const outcome = submitClipScriptUpdate(projectId, clipId, { ravoscript, expectedVersion: expectedVersion as never });
  const shown = performance.now();
  const { status } = await outcome;
  const followed = performance.now();
  // A refused edit, or one that the views don't show, would give meaningless times, so it ends the
  // run.
  if (status !== "accepted" || getAppView().entities.clips.get(clipId)?.ravoscript !== ravoscript) {
    throw new Error(`Edit ${edit} went wrong: ${status}`);
  }
  toShow.push(shown - begun);
  toFollow.push(followed - shown);
}

/**
 * For 300 times this takes index 150, the upper of the two middle values. Without the comparator,
 * numbers would be sorted as text.
 */
const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1];
const [show, follow] = [toShow, toFollow].map(median);
console.log(`100 tracks, 5,000 clips, 100,000 notes: ${views / EDITS} updates of the views an edit`);
console.log(`${show.toFixed(2)} ms from the gesture to the views`);
console.log(`${follow.toFixed(2)} ms from the store's answer to the views (both: at most ${MAX_MEDIAN_MS} ms)`);
if (show + follow > MAX_MEDIAN_MS) throw new Error("An edit takes too long");

/**
 * Has side effects: it advances snapshot and generation, so it must run once for each edit, in the
 * order in which they are submitted.
 */
function answerTo(operation: ProjectOperation) {
  const result = applyProjectOperations(snapshot, [operation], { guardPolicy: "latest" });
  const baseWorkingGeneration = generation;
  generation = nextWorkingGeneration(generation);
  snapshot = result.snapshot;
  const change = projectionChangeFromMutation(result);
  const entities = { tracks: {}, clips: {}, automationLanes: {} };
  // Takes the full snapshot and the applied operations out of what is spread below. The operations
  // travel under operation.ops instead.
  const { snapshot: _, appliedOps, ...impact } = result;
  return {
    ...impact,
    transition: { baseWorkingGeneration, resultingWorkingGeneration: generation },
    patch: buildProjectProjectionPatch({ ...state, workingGeneration: generation, workingSnapshot: snapshot }, change),
    operation: { id: "log", projectId, clientOpId: "edit", baseRevision: 5, ops: appliedOps },
    receiptBasis: {
      version: 3,
      baseWorkingGeneration,
      resultingWorkingGeneration: generation,
      changes: [],
      revert: { supported: true, inverseOps: [], beforeSnapshots: entities, afterSnapshots: entities },
    },
    idempotent: false,
  };
}
