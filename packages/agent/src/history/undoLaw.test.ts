import { resolveMeter } from "@corvane/midi-shared";
import {
  affectedEntityIds,
  applyProjectOperations,
  buildHistoryStepBasis,
  type ClipRecord,
  currentInsertOrder,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  type HistoryStepBasis,
  isSameDevice,
  playedInstrument,
} from "@corvane/project-ops";
import { applyWish, batchWishes, OPERATION_TYPES, projects } from "@corvane/project-ops/testing/generatedProjects.ts";
import { projectContent, soundContent } from "@corvane/project-ops/testing/projectContent.ts";
import { type AutomationPoint, isRecord } from "@corvane/sound-catalog";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { findVersions, readLines } from "../notes/mergedNotes.ts";
import { historyMeterOf } from "./historyMeter.ts";
import type { HistoryDirection } from "./planHistoryRestore.ts";
import { planRestoreRequest } from "./restoreRequest.ts";

type Result = ReturnType<typeof applyProjectOperations>;

// The same ones each time, so that a rare fault doesn't end somebody else's tests; STORIES=4000 looks for new ones.
const { STORIES } = process.env;
const RUNS = STORIES ? { numRuns: Number(STORIES) } : { numRuns: 400, seed: 1 };

function stepOf(before: EngineProjectSnapshot, result: Result) {
  return buildHistoryStepBasis(
    before,
    result.snapshot,
    affectedEntityIds(result),
    historyMeterOf(before, result.snapshot),
  );
}

/** The restored project, with what it took; undefined when the plan holds nothing. */
function restore(live: EngineProjectSnapshot, direction: HistoryDirection, ...bases: ReturnType<typeof stepOf>[]) {
  const plan = planRestoreRequest({ bases, direction }, live);
  const result = plan.ops.length > 0 ? applyProjectOperations(live, plan.ops, { guardPolicy: "latest" }) : undefined;
  return {
    snapshot: result?.snapshot ?? live,
    result,
    isWhole: plan.skipped + plan.meterSkipped === 0 && !plan.onNewTrack,
  };
}

it("undoes and redoes any batch", async () => {
  await fc.assert(
    fc.property(projects(), batchWishes(), (before, wish) => {
      const edited = applyWish(before, wish);
      if (!edited) return;
      const step = stepOf(before, edited);
      const undone = restore(edited.snapshot, "undo", step);
      // Some instruments can't be taken away again, and where a tempo has laid clips over one another, some are cut or get
      // another track.
      if (!undone.isWhole) return;
      expect(projectContent(undone.snapshot)).toEqual(projectContent(before));

      const redone = restore(undone.snapshot, "redo", step);
      if (redone.isWhole) expect(projectContent(redone.snapshot)).toEqual(projectContent(edited.snapshot));
      if (!undone.result) return;
      // The undo is a step as well, and undoing that one is what the user's Redo does.
      const again = restore(undone.snapshot, "undo", stepOf(edited.snapshot, undone.result));
      if (again.isWhole) expect(projectContent(again.snapshot)).toEqual(projectContent(edited.snapshot));
    }),
    RUNS,
  );
});

it("leaves what others have changed since, or between the steps of one gesture", async () => {
  // A change of tempo or meter is meant to reach everyone's clips.
  const types = OPERATION_TYPES.filter((type) => type !== "project.update");
  const wishes = fc.tuple(batchWishes(6, types), batchWishes(6, types), fc.option(batchWishes(3, types)));
  await fc.assert(
    fc.property(projects(), wishes, (before, [wish, othersWish, lastWish]) => {
      const edited = applyWish(before, wish);
      const later = edited && applyWish(edited.snapshot, othersWish);
      if (!later) return;
      const last = lastWish ? applyWish(later.snapshot, lastWish) : undefined;
      const steps = [stepOf(before, edited), ...(last ? [stepOf(later.snapshot, last)] : [])];
      const live = last?.snapshot ?? later.snapshot;
      const undone = restore(live, "undo", ...steps).snapshot;
      const [mine, theirs, left, now] = [edited.snapshot, later.snapshot, live, undone].map(fieldsOf);
      for (const field of new Set([...mine!.keys(), ...theirs!.keys()])) {
        const value = theirs!.get(field);
        const isTheirs = mine!.get(field) !== value && left!.get(field) === value;
        if (!isTheirs || isOfGoneInstrument(field, live, undone)) continue;
        if (isOfSameNote(field, steps[0]!, later.snapshot) || isOfSameStart(field, steps)) continue;
        expect([field, now!.get(field)]).toEqual([field, value]);
      }
    }),
    RUNS,
  );
});

/** What was turned at an instrument says nothing of another one. */
function isOfGoneInstrument(field: string, before: EngineProjectSnapshot, after: EngineProjectSnapshot): boolean {
  const [trackId = "", part] = field.split(".");
  const [one, other] = [before, after].map((snapshot) => findTrack(snapshot, trackId));
  return part === "sound" && !(one && other && isSameDevice(playedInstrument(one), playedInstrument(other)));
}

/** What one has made of a note and another has changed since needn't stay as either has written it. */
function isOfSameNote(field: string, { before, after }: HistoryStepBasis, later: EngineProjectSnapshot): boolean {
  const [clipId = "", part] = field.split(".");
  if (part !== "notes") return false;
  const clips = [before.clips[clipId], after.clips[clipId], findClip(later, clipId)];
  const meter = resolveMeter(later.project.timeSignature);
  const [found, left, present] = clips.map((clip) => readLines(clip?.ravoscript ?? "", meter));
  return [...findVersions(left!, present!)].some(([{ text: mine }, { line: theirs }]) => {
    const isOfBoth = mine !== theirs.text && !found!.some(({ text }) => text === mine);
    return isOfBoth && [mine, theirs.text].some((text) => field === `${clipId}.notes.${text}`);
  });
}

/** Where a clip begins is set by who moves it and by who trims its front: each one's part is kept. */
function isOfSameStart(field: string, steps: readonly HistoryStepBasis[]): boolean {
  const [clipId = "", part] = field.split(".");
  const startIn = (clips: Readonly<Record<string, ClipRecord>>) => clips[clipId]?.startBeat;
  return part === "startBeat" && steps.some(({ before, after }) => startIn(before.clips) !== startIn(after.clips));
}

/** The order follows from other tracks, and a new track that was only readied for recording goes all the same. */
const PASSING_FIELDS = ["orderIndex", "effects", "recordArmed", "monitorEnabled", "automationMode", "instrumentSource"];

/**
 * Every field of every entity by its path, as JSON, but for those that follow from other entities: the order of tracks,
 * crossfades and the numbers behind names. Of effects only which there are, since they go whole when the step that added
 * them is undone. Points beat by beat, notes and knobs one by one, since several people can work on one lane, clip or instrument.
 */
function fieldsOf(snapshot: EngineProjectSnapshot): Map<string, string> {
  const { tracks, clips, automationLanes } = projectContent(snapshot);
  const effects = snapshot.tracks.flatMap((track) =>
    currentInsertOrder(track).map((kind) => [`${track.id}.effects.${kind}`, "true"] as const),
  );
  const sounds = snapshot.tracks.flatMap((track) => knobsOf(`${track.id}.sound`, soundContent(track)));
  const entities = Object.entries({ ...tracks, ...clips, ...automationLanes });
  return new Map([
    ...effects,
    ...sounds,
    ...entities.flatMap(([id, entity]) =>
      Object.entries(entity)
        .filter(([field]) => !PASSING_FIELDS.includes(field))
        .flatMap(([field, value]) => {
          if (field === "points") return partsOf(`${id}.points`, value, (point: AutomationPoint) => point.timeBeats);
          if (field === "ravoscript")
            return partsOf(`${id}.notes`, value.split("\n").filter(Boolean), (note: string) => note);
          if (field === "audioState") return knobsOf(`${id}.${field}`, { ...value, crossfadeToNext: undefined });
          const text = JSON.stringify(field === "name" ? value.replace(/( \d+)+$/, "") : value);
          return [[`${id}.${field}`, text] as const];
        }),
    ),
  ]);
}

function knobsOf(path: string, value: unknown): (readonly [path: string, value: string])[] {
  // The modulations, one for each pair.
  if (Array.isArray(value)) return partsOf(path, value, ({ source, target }) => `${source}:${target}`);
  if (!isRecord(value)) return [[path, JSON.stringify(value)]];
  return Object.entries(value).flatMap(([name, own]) => knobsOf(`${path}.${name}`, own));
}

function partsOf<Part>(path: string, parts: readonly Part[], keyOf: (part: Part) => string | number) {
  return [...Map.groupBy(parts, keyOf)].map(([key, own]) => [`${path}.${key}`, JSON.stringify(own)] as const);
}
