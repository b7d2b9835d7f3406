import type { ClipRecord, ProjectTempo } from "@corvane/project-ops";
import { CLIP_GROUPS, fieldOf, same, withFields } from "./fieldGroups.ts";
import { type LeafWrite, leafKeys, nestedLeaves, writeLeaf } from "./historyLeaves.ts";
import { placeBesideOthers } from "./placeBesideOthers.ts";
import type { Tally } from "./threeWay.ts";

type Step = readonly [expected: ClipRecord, target: ClipRecord];

const WINDOW_FIELDS = CLIP_GROUPS.find(({ fields }) => fields.includes("startBeat"))!.fields;

/** What is set of an audio clip wherever it lies. All else says where it begins and ends, in the song and in its sound. */
const SETTING = /^audioState\.(reversed|gainDb|fadeInSeconds|fadeOutSeconds|crossfadeToNext)$/;

const windowOf = (clip: ClipRecord) =>
  Object.fromEntries(WINDOW_FIELDS.map((field) => [field, fieldOf(clip, field) ?? undefined]));

/** What the change of a clip from one state to another takes back, as far as it lies in the clip's window. */
function changesOf([from, to]: Step): LeafWrite[] {
  const [earlier, later] = [nestedLeaves(windowOf(from)), nestedLeaves(windowOf(to))];
  return leafKeys(earlier, later)
    .filter((leaf) => !same(earlier.get(leaf), later.get(leaf)))
    .map((leaf) => [leaf, later.get(leaf)]);
}

/** The present clip with what a step has changed of its window taken to the step's other side. */
export function withWindowTakenBack(present: ClipRecord, step: Step, tempo: ProjectTempo): ClipRecord {
  const placed = placeBesideOthers(present, step, tempo);
  const changes = changesOf(step).filter(([leaf]) => !placed || SETTING.test(leaf));
  return withFields(present, changes.reduce(writeLeaf, windowOf(placed ?? turnedAs(present, step, tempo))));
}

/** Turned around where the step does that, with the sound that it plays there. All else that the step changes is left out. */
function turnedAs(present: ClipRecord, [expected, target]: Step, tempo: ProjectTempo): ClipRecord {
  if (!expected.audioState || !target.audioState) return present;
  const audioState = { ...expected.audioState, reversed: target.audioState.reversed };
  return placeBesideOthers(present, [expected, { ...expected, audioState }], tempo) ?? present;
}

/**
 * The step on either side as if what others have since made of the clip's window had been so, so that it stays: a clip
 * can be moved back that is louder by now, or ends later.
 */
export function besideOthersWindow(current: ClipRecord, step: Step, tempo: ProjectTempo, tally: Tally): Step {
  const [expected, target] = step;
  if (step.some((side) => same(windowOf(current), windowOf(side)))) return step;
  const [live, from] = [nestedLeaves(windowOf(current)), nestedLeaves(windowOf(expected))];
  const parts = Map.groupBy(changesOf(step), ([leaf]) => (SETTING.test(leaf) ? leaf : "place"));
  const placed = placeBesideOthers(current, step, tempo);
  if (placed) parts.delete("place");
  const free = [...parts.values()].filter((part) => part.every(([leaf]) => same(live.get(leaf), from.get(leaf))));
  if (free.length < parts.size) tally.skipped += 1;
  const restored = free.flat().reduce(writeLeaf, windowOf(placed ?? turnedAs(current, step, tempo)));
  return [
    { ...expected, ...windowOf(current) },
    { ...target, ...restored },
  ];
}
