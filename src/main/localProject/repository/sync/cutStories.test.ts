/*
 * Plays random stories on two devices that share one service and checks what becomes of each note.
 * fast-check picks up to 30 steps, each for one of the devices: an edit, an undo or redo, an
 * exchange or a revert. After a step that adds an edit, the notes heard before and after it are
 * compared, which fills the sets of written and withdrawn notes. At the end the devices are
 * brought in step, and a written note may be missing only if it was withdrawn or reported as
 * hidden; none may sound twice.
 */
import { type EngineProjectSnapshot, operationRefusal, type ProjectOperation, selectById } from "@corvane/project-ops";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";
import { shownLines } from "./noteLines.ts";

// Two devices write in the same clips, cut them and put the pieces elsewhere: each note is heard once, in one of them.

let ids = 100;
/**
 * The counter is never reset, as the two stores serve every run: each story needs a project id
 * that no earlier one has used.
 */
const newId = () => testId(++ids);

/** Each note is written once in a story, so that it can be looked for later. */
let notes = 0;
/**
 * Seven names in seven octaves make 49 pitches. A story has at most 30 steps and a step writes at
 * most one note, so the index never runs past the end.
 */
const PITCHES = ["C", "D", "E", "F", "G", "A", "B"].flatMap((name) =>
  [1, 2, 3, 4, 5, 6, 7].map((octave) => name + octave),
);

type Edit = (snapshot: EngineProjectSnapshot, which: number, where: number) => readonly ProjectOperation[];

const write: Edit = ({ clips }, which, where) => {
  const clip = clips[which % clips.length];
  if (!clip) return [];
  const beat = clip.contentOffsetBeats + Math.floor((where / 4) * clip.lengthBeats);
  const note = `N: ${PITCHES[notes++]} @${1 + Math.floor(beat / 4)}:${1 + (beat % 4)} → 0.5`;
  return [{ type: "clip.update", clipId: clip.id, patch: { ravoscript: `${clip.ravoscript}\n${note}`.trim() } }];
};

/** In few places, so that both cut in the same ones. */
const cut: Edit = ({ clips }, which, where) => {
  const clip = clips[which % clips.length];
  if (!clip) return [];
  // Counted from where the notes begin, not the clip: a piece at beat 4 with offset 4 is asked for
  // cuts at 2, 4 or 6 just like the uncut clip, even where that is outside the piece.
  const splitBeat = clip.startBeat - clip.contentOffsetBeats + 2 * (1 + (where % 3));
  return [{ type: "clip.split", clipId: clip.id, splitBeat, createdClipId: newId() }];
};

const cutInQuarters: Edit = ({ clips }, which) => {
  const clip = clips[which % clips.length];
  if (clip?.lengthBeats !== 8) return [];
  const pieces = [clip.id, newId(), newId(), newId()] as const;
  // Each split cuts the piece that the one before has made.
  return [1, 2, 3].map((index) => {
    const [clipId, createdClipId] = [pieces[index - 1]!, pieces[index]!];
    return { type: "clip.split", clipId, splitBeat: clip.startBeat + 2 * index, createdClipId };
  });
};

const move: Edit = ({ clips }, which, where) => {
  const clip = clips[which % clips.length];
  return clip ? [{ type: "clip.move", clipId: clip.id, startBeat: 20 + 10 * where + which }] : [];
};

const shorten: Edit = ({ clips }, which) => {
  const clip = clips[which % clips.length];
  return clip && clip.lengthBeats > 1
    ? [{ type: "clip.resize", clipId: clip.id, lengthBeats: clip.lengthBeats - 1 }]
    : [];
};

const remove: Edit = ({ clips }, which) => {
  const clip = clips[which % clips.length];
  return clip && clips.length > 2 ? [{ type: "clip.delete", clipId: clip.id }] : [];
};

type Step = (device: SyncedDevice) => unknown;

const edits = (...makes: readonly Edit[]) =>
  fc.tuple(fc.constantFrom(...makes), fc.nat(3), fc.nat(3)).map(
    ([make, which, where]): Step =>
      (device) => {
        // Made when the step runs, since the clips to choose from depend on the steps before it.
        const operations = make(device.state.workingSnapshot, which, where);
        try {
          if (operations.length > 0) device.edit(operations, "latest");
        } catch (error) {
          // A refused edit just leaves the story as it was; another error fails the run.
          if (!operationRefusal(error)) throw error;
        }
      },
  );

const steps: fc.Arbitrary<Step> = fc.oneof(
  { weight: 6, arbitrary: edits(write, write, write, cut, cut, cutInQuarters, move, shorten, remove) },
  {
    weight: 1,
    arbitrary: fc.constantFrom<Step>(
      (device) => device.takeBack("undo"),
      (device) => device.takeBack("redo"),
    ),
  },
  {
    weight: 4,
    arbitrary: fc.constantFrom<Step>(
      (device) => device.send(),
      (device) => device.receive(),
      (device) => device.catchUp(),
      (device) => device.catchUp(1),
    ),
  },
  {
    weight: 1,
    arbitrary: fc.nat(5).map(
      (which): Step =>
        (device) =>
          device.revert(which, "guarded"),
    ),
  },
);

function heard({ clips }: EngineProjectSnapshot): string[] {
  return clips.flatMap((clip) => shownLines(clip, "4/4"));
}

it("lets each note be heard once, or says where it is hidden", async () => {
  const stores = [openTestStore(), openTestStore()];
  for (const { db } of stores) db.pragma("synchronous = OFF");
  const property = fc.property(fc.array(fc.tuple(fc.nat(1), steps), { maxLength: 30, size: "max" }), (story) => {
    notes = 0;
    const clips = [
      testClip({ lengthBeats: 8 }),
      testClip({ id: testId(4), name: "Other", startBeat: 8, lengthBeats: 8 }),
    ];
    const seed = testSnapshot({ projectId: newId(), clips });
    const { service, devices } = connectDevices(stores, seed);
    const written = new Set<string>();
    /** Somebody who has heard it has cut it off or taken it back. */
    const gone = new Set<string>();
    /** What a device said of hidden notes, as the clips held them then. */
    const told = new Set<string>();
    const hear = ({ news, state }: SyncedDevice) => {
      const latest = news
        .splice(0)
        .flatMap(({ hiddenNotes = [], hiddenNotesOfOthers = [] }) => [...hiddenNotes, ...hiddenNotesOfOthers]);
      const clips = selectById(
        state.workingSnapshot.clips,
        latest.map(({ id }) => id),
      );
      // Takes whole texts, so each line of a clip with hidden notes counts as told, not just the
      // hidden ones.
      for (const note of clips.flatMap(({ ravoscript }) => ravoscript.split("\n"))) told.add(note);
    };
    for (const [index, step] of story) {
      const device = devices[index]!;
      const [count, before] = [device.edits.length, heard(device.state.workingSnapshot)];
      step(device);
      hear(device);
      // What changes by receiving others' work is not this user's doing and must not count as
      // written or gone.
      if (device.edits.length === count) continue;
      const after = heard(device.state.workingSnapshot);
      for (const note of after) if (!before.includes(note)) written.add(note);
      for (const note of before) if (!after.includes(note)) gone.add(note);
    }
    bringInStep(devices, { onTurn: hear });
    const present = heard(service.snapshot);
    expect([...written].filter((note) => !present.includes(note) && !gone.has(note) && !told.has(note))).toEqual([]);
    expect(present.filter((note, index) => present.indexOf(note) !== index)).toEqual([]);
  });
  const { STORIES } = process.env;
  // Seed 1 gives the same 100 stories on each run; STORIES asks for another number, without a
  // fixed seed.
  await fc.assert(property, STORIES ? { numRuns: Number(STORIES) } : { numRuns: 100, seed: 1 });
}, 1_200_000);
