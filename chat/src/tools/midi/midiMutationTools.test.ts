/*
 * Runs the inspect tool and the two edit tools against a real project store, and checks both what
 * the agent is told and what text is stored. An edit begins with `inspect`, whose baseSnapshot
 * goes into `run` along with the operations; `run` then gives back either the parsed result or the
 * refusal's code and message. A committed edit makes the token before it stale, so the helpers
 * inspect again or pass on the token of the last result. The page is shared by all tests, while
 * each test opens a project of its own.
 */
import { midiMutationResultDataSchema } from "@corvane/agent-contracts";
import { parseRavoScript } from "@corvane/midi-shared";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { ToolBody, ToolRunContext } from "../clientTool.ts";
import { editRavoscriptToolEntry } from "../edit/editRavoscript.ts";
import { transformMidiToolEntry } from "../edit/transformMidi.ts";
import { runInspectClip } from "../inspect/inspectClip.ts";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { describeHeardBars } from "./clipTextWindow.ts";
import { diffClipSource } from "./sourceDiff.ts";

/**
 * The tools find a clip by these names, while the tests reach the same clip in the store by the id
 * of `testClip(1)`.
 */
const VERSE = { trackName: "Track 1", clipName: "Clip 1" };
const asset = { assetId: uuid("e", 1), contentHash: "a".repeat(64), byteLength: 10 };

let page: Awaited<ReturnType<typeof openStudioPage>>;
let port: ProjectToolPort;
/**
 * Isn't reset between tests, so each project gets an id that no earlier one in the shared page has
 * had.
 */
let projects = 0;
let calls = 0;
const unbindTransport = composeStoreSlices(transportSlice).bind();

beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(async () => {
  await page.close();
  unbindTransport();
});

beforeEach(async () => {
  projects += 1;
  const projectId = uuid("f", projects);
  // The audio track has two uses: its clip has no notes to edit, and it is the other track when a
  // solo is tested.
  const tracks = [testTrack(1), testTrack(2, { trackKind: "audio" })];
  const audioState = {
    version: 1 as const,
    sourceStartSeconds: 0,
    sourceDurationSeconds: 2,
    gainDb: 0,
    reversed: false,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
  };
  // Many expected numbers follow from these places. Clip 1 begins at beat 32, which is bar 9 in
  // 4/4. Clip 3 lies on the same track at beat 48, so Clip 1 can grow to 16 beats and no further.
  const clips = [
    testClip(1, { startBeat: 32, ravoscript: "N: C4 @1:1 → 1" }),
    testClip(2, { trackId: tracks[1]!.id, name: "Vocals", startBeat: 0, asset, audioState }),
    testClip(3, { startBeat: 48 }),
  ];
  const content = testSnapshot({ tracks, clips });
  await openProject({ ...content, projectId, project: { ...content.project, id: projectId } });
  // The tests that change the project directly use this port too, so they and the tools see the
  // same state.
  port = bindProjectToolPort(defaultProjectToolPort, projectId);
});

/**
 * Each call gets a new clientOpId, since a known one is answered from its stored receipt instead
 * of being applied. A test of repeated calls therefore has to pass one context twice. `fields` are
 * spread last, so that a test can replace the port.
 */
const contextOf = (fields: Partial<ToolRunContext> = {}) => {
  calls += 1;
  return { port, clientOpId: `call-${calls}`, isCurrent: () => true, ...fields } as ToolRunContext;
};

/** Runs the tool as the registry does, and reads its result as the model gets it. */
async function run(
  entry: typeof editRavoscriptToolEntry,
  operations: readonly object[],
  baseSnapshot: string,
  context = contextOf(),
) {
  const call = { toolCallId: context.clientOpId!, input: {} };
  try {
    const outcome = await (entry.run as ToolBody)({ ...VERSE, baseSnapshot, operations }, context);
    const { data } = entry.results.fromRun!(outcome, call, { kind: "default", input: {} }) as ToolResultEnvelope;
    // The contract's schema is part of what is tested: a result that doesn't fit it throws here,
    // and comes back through the catch as an error instead of as data.
    return midiMutationResultDataSchema.parse(data);
  } catch (error) {
    // A refusal is returned, not thrown, so that tests match its code and message just like a
    // result.
    const { error: told } = entry.results.failed(error, call) as { error: { code: string; message: string } };
    return told;
  }
}

/**
 * `input` is spread last, so it can name another clip or ask for some bars only. The type of
 * `data` is a cast and isn't checked: an audio clip, for one, has no baseSnapshot.
 */
async function inspect(input: Partial<Parameters<typeof runInspectClip>[0]> = {}, context = contextOf()) {
  const result = await runInspectClip({ ...VERSE, includeRavoscript: true, ...input }, context);
  return { ...result, data: result.data as { ravoscript: string; baseSnapshot: string; version: number } };
}

/**
 * Reads the store itself, so a test doesn't have to rely on what a tool says that it has written.
 */
const textOf = (number: number) => port.getSnapshot().entities.clips.get(testClip(number).id)!.ravoscript;

it("edits the notes as they were read, and hands out the token for the next edit", async () => {
  const { data } = await inspect();
  expect(data).toMatchObject({ timeSignature: "4/4" });
  const patch = { op: "replace", oldText: "C4", newText: "D4" };
  const patched = await run(editRavoscriptToolEntry, [patch], data.baseSnapshot);
  expect(patched).toMatchObject({
    clipSelectors: [VERSE],
    version: data.version + 1,
    idempotent: false,
    musicalSummary: expect.stringMatching(/^Patched Track 1 \/ Clip 1: Δ@3 −1\/\+1 chars/),
  });
  const { baseSnapshot } = patched as { baseSnapshot: string };
  const moved = { op: "transpose", target: { kind: "all" }, semitones: 2 };
  expect(await run(transformMidiToolEntry, [moved], baseSnapshot)).toMatchObject({ version: data.version + 2 });
  expect(textOf(1)).toContain("E4");
  // The same token again, but with a new call id, so it isn't taken for a repeated call. The
  // version has moved on since, and a second transposition on top of the first is refused.
  expect(await run(transformMidiToolEntry, [moved], baseSnapshot)).toMatchObject({ code: "SNAPSHOT_STALE" });
});

it("transforms a text with empty lines, as every recorded take has one at its end", async () => {
  const text = "N: C4 @1:1.02 → 0.5\n\nN: E4 @1:2 → 0.5\n";
  const { baseSnapshot } = (await inspect()).data;
  const written = await run(editRavoscriptToolEntry, [{ op: "replace_all", text }], baseSnapshot);
  const quantize = { op: "quantize", target: { kind: "all" }, gridBeats: 0.25 };
  await run(transformMidiToolEntry, [quantize], (written as { baseSnapshot: string }).baseSnapshot);
  // On a grid of 0.25, beat 1.02 goes to 1 and beat 2 stays. The empty lines are gone, as the
  // transform writes the notes anew.
  expect(textOf(1)).toBe("N: C4 @1:1 → 0.5\nN: E4 @1:2 → 0.5");
});

// In 4/4, nothing is told while the clip plays all of its text from the song's start; a note at
// 5:1 is already behind 16 beats. In the third case, offset 36 is bar 10 of the text and start 84
// is bar 22 of the song, each for 8 bars. In the last two, offset and start differ by half a bar,
// so bar numbers alone don't say where a note sounds, and the shift in beats is told as well.
it.each([
  [{ startBeat: 0, lengthBeats: 16, contentOffsetBeats: 0, ravoscript: "N: C4 @4:1 → 1" }, undefined],
  [
    { startBeat: 0, lengthBeats: 16, contentOffsetBeats: 0, ravoscript: "N: C4 @5:1 → 1" },
    /^bars 1 to 4 .* in bars 1 to 4 of the song$/,
  ],
  [{ startBeat: 84, lengthBeats: 32, contentOffsetBeats: 36 }, /^bars 10 to 17 .* in bars 22 to 29 of the song$/],
  [
    { startBeat: 2, lengthBeats: 4, contentOffsetBeats: 0 },
    /^bars 1 to 1 .* in bars 1 to 2 of the song, 2 beats later/,
  ],
  [{ startBeat: 0, lengthBeats: 4, contentOffsetBeats: 2 }, /in bars 1 to 1 of the song, 2 beats earlier/],
])("says which bars of a text are heard, and where in the song: %o", (place, told) => {
  const heard = describeHeardBars({ ravoscript: "", ...place }, "4/4");
  if (told) expect(heard).toMatch(told);
  else expect(heard).toBeUndefined();
});

it("says which bars of the song changed, and what of the change makes no sound", async () => {
  const { baseSnapshot } = (await inspect()).data;
  const text = ["N: C4 @1:1 → 1", "N: E4 @2:1 → 1", "N: G4 @3:2 → 1"].join("\n");
  const rewrite = async (text: string, token: unknown) =>
    (await run(editRavoscriptToolEntry, [{ op: "replace_all", text }], token as string)) as Record<string, unknown>;
  // The clip begins with bar 9.
  const written = await rewrite(text, baseSnapshot);
  // The first line is the one that was there before, so only bars 2 and 3 of the text have
  // changed.
  expect(written).toMatchObject({ changedBars: "bars 10 to 11" });
  // The last note ends at beat 10, and the clip grows to the end of that bar.
  expect(written.warnings).toEqual(["The clip has grown to 12 beats, to hold its notes."]);

  // A chord name that can't be read is refused as a whole, while the readable one below is written
  // with a warning.
  expect(await rewrite("C: F @1:1 → 4", written.baseSnapshot)).toMatchObject({
    message: expect.stringMatching(/Invalid chord name.*Write each chord as notes\.$/),
  });
  // The refusal before has changed nothing, so the token from `written` still holds.
  const withChord = await rewrite(`${text}\nC: Am7 @4:1 → 4 [block]`, written.baseSnapshot);
  const silent = "Chord lines (C:) make no sound. Write each chord as notes.";
  expect(withChord).toMatchObject({ warnings: expect.arrayContaining([silent]) });
  // Only a chord line was added, and since it makes no sound, no bar of the song counts as
  // changed.
  expect(withChord.changedBars).toBeUndefined();
  const moved = [{ op: "transpose", target: { kind: "all" }, semitones: 2 }];
  expect(await run(transformMidiToolEntry, moved, withChord.baseSnapshot as string)).toMatchObject({
    message: expect.stringContaining("write each chord as notes instead"),
  });
});

it("keeps the notes of a loose hi-hat, and says which ones a clip can't hold", async () => {
  // Sixteenths that are late and early by turns: 1.03, 1.22, 1.53, 1.72 and so on. The first lasts
  // until 1.28 and so runs 0.06 into the second, as do the others that are late. Such small
  // overlaps mustn't cost a note.
  const hats = Array.from({ length: 16 }, (_, step) => `N: F#2 @1:${1 + step / 4 + (step % 2 ? -0.03 : 0.03)} → 0.25`);
  const rewrite = async (lines: string[]) => {
    const { baseSnapshot } = (await inspect()).data;
    return run(editRavoscriptToolEntry, [{ op: "replace_all", text: lines.join("\n") }], baseSnapshot);
  };
  expect(await rewrite(hats)).not.toHaveProperty("warnings");
  expect(textOf(1).split("\n")).toHaveLength(16);
  // The added F#2 begins together with the first hat and can't be held beside it. The C2 has
  // another pitch and stays, which makes 17 lines.
  expect(await rewrite([...hats, "N: F#2 @1:1.03 → 1", "N: C2 @1:1 → 1"])).toMatchObject({
    warnings: [expect.stringMatching(/^1 note was left out: another of the same pitch/)],
  });
  expect(textOf(1).split("\n")).toHaveLength(17);

  const { baseSnapshot } = (await inspect()).data;
  // On whole beats several hats would fall together, as 1.03 and 1.22 both go to 1. The transform
  // refuses this instead of dropping notes.
  const quantize = [{ op: "quantize", target: { kind: "all" }, gridBeats: 1 }];
  expect(await run(transformMidiToolEntry, quantize, baseSnapshot)).toMatchObject({
    message: expect.stringMatching(/take a finer grid, or delete all but one/),
  });
});

it("says when quantized notes lie beside the song's beats, since their clip begins between two", async () => {
  const quantize = async (startBeat: number, gridBeats: number) => {
    // Neither note is on any of the grids used below, so each of those calls moves something and
    // isn't refused as a NO_OP.
    const [clipId, text] = [uuid("c", 1), "N: C4 @1:1.38 → 0.4\nN: E4 @1:2.56 → 0.4"];
    await port.applyProjectOperations({
      operations: [{ type: "clip.update", clipId, patch: { startBeat, ravoscript: text } }],
      expectedWorkingGeneration: port.getWorkingGeneration(),
    });
    const { baseSnapshot } = (await inspect()).data;
    return run(transformMidiToolEntry, [{ op: "quantize", target: { kind: "all" }, gridBeats }], baseSnapshot);
  };
  const beside = expect.stringMatching(/ lie 0\.5 quarter notes behind /);
  // The grid is counted from the clip's start. With that at 31.5, text beats 0 and 2 become 31.5
  // and 33.5 in the song.
  expect(await quantize(31.5, 1)).toMatchObject({ warnings: [beside] });
  const again = [{ op: "quantize", target: { kind: "all" }, gridBeats: 1 }];
  // The notes are on the clip's grid by now, so nothing changes. The refusal still has to say why
  // they sound beside the beat, or the agent would just try again.
  expect(await run(transformMidiToolEntry, again, (await inspect()).data.baseSnapshot)).toMatchObject({
    code: "NO_OP",
    message: beside,
  });
  expect(await quantize(32.25, 1)).toMatchObject({
    warnings: [expect.stringMatching(/ lie 0\.25 quarter notes before /)],
  });
  // Steps of a half from 31.5 also reach the whole beats, so nothing is told.
  expect(await quantize(31.5, 0.5)).not.toHaveProperty("warnings");
  // A clip that begins on a whole beat is fine, even where a grid of 2 puts its notes on the odd
  // beats.
  expect(await quantize(31, 2)).not.toHaveProperty("warnings");
});

it("says which held notes an edit has ended by another one of their pitch", async () => {
  const rewrite = async (lines: string[]) => {
    const { baseSnapshot } = (await inspect()).data;
    return run(editRavoscriptToolEntry, [{ op: "replace_all", text: lines.join("\n") }], baseSnapshot);
  };
  const pad = ["N: C4 @1:1 → 4", "N: E4 @1:1 → 4"];
  // What is left of the held C4: it lasted 4 beats, and the one struck at 1:2 ends it after 1.
  const warnings = [expect.stringMatching(/^Held notes now end .*: N: C4 @1:1 → 1\.$/)];
  expect(await rewrite([...pad, "N: C4 @1:2 → 0.5"])).toMatchObject({ warnings });
  // The new C4 sounds from beat 1 to beat 4, just as long as the held one would have. No silence
  // comes of it, so there is nothing to tell.
  expect(await rewrite([...pad, "N: C4 @1:2 → 3"])).not.toHaveProperty("warnings");
  // Silent between two others, and from the end of one that begins with it.
  expect(await rewrite([...pad, "N: C4 @1:2 → 1", "N: C4 @1:4 → 1"])).toMatchObject({ warnings });
  // Both begin at 1:1, so one is left out, and the held note gets the length of the short one. The
  // agent is told of both.
  expect(await rewrite([...pad, "N: C4 @1:1 → 1"])).toMatchObject({
    warnings: [expect.stringMatching(/^1 note was left out/), ...warnings],
  });

  await rewrite([...pad, "N: D4 @1:2 → 0.5"]);
  // A range counts beats from 0, while the notation counts from 1. So 1 to 2 takes the D4 at 1:2
  // but not the pad at 1:1, and two semitones down it becomes the C4 from above.
  const target = { kind: "beat_range", startBeat: 1, endBeat: 2, expectedNoteCount: 1 };
  const transpose = [{ op: "transpose", target, semitones: -2 }];
  expect(await run(transformMidiToolEntry, transpose, (await inspect()).data.baseSnapshot)).toMatchObject({ warnings });

  // Moved together, a short note comes to where the held one was.
  await rewrite(["N: C3 @1:1 → 4", "N: C4 @1:1 → 1", "N: C4 @1:3 → 1"]);
  // The upper C4 becomes C3 with its length of 1, where a C3 of 4 beats stood before. That one has
  // become C2 and still lasts 4 beats, so no held note was cut and a comparison by pitch and place
  // alone would mislead.
  const octaveDown = [{ op: "transpose", target: { kind: "all" }, semitones: -12 }];
  const lower = await run(transformMidiToolEntry, octaveDown, (await inspect()).data.baseSnapshot);
  expect(lower).not.toHaveProperty("warnings");
});

it("refuses eighths of 6/8 that are counted as beats, and writes the same where they belong", async () => {
  await port.applyProjectOperations({
    operations: [{ type: "project.update", updates: { timeSignature: "6/8" } }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  const write = async (places: readonly string[]) => {
    const text = places.map((place) => `N: C4 @${place} → 0.5`).join("\n");
    return run(editRavoscriptToolEntry, [{ op: "replace_all", text }], (await inspect()).data.baseSnapshot);
  };
  // In 6/8 a bar ends before beat 3. So 1:2 passes, as the second dotted quarter, and 1:3 is the
  // first line that can't be meant so. The message quotes that one, not 1:4.
  expect(await write(["1:1", "1:2", "1:3", "1:4"])).toMatchObject({
    code: "PATCH_FAILED",
    message: expect.stringMatching(/^A bar of 6\/8 has 2 beats, which are dotted quarters.* is "N: C4 @1:3 → 0.5"/),
  });
  expect(textOf(1)).toBe("N: C4 @1:1 → 1");
  // The second and the sixth eighth of the bar, in thirds of a dotted quarter.
  expect(await write(["1:1", "1:1.333", "1:2.667"])).toHaveProperty("version");
});

it("refuses notes for an empty clip that were counted in another time signature", async () => {
  const empty = { trackName: VERSE.trackName, clipName: testClip(3).name };
  const { baseSnapshot } = (await inspect(empty)).data;
  // Changed after the clip was read. In 4/4 the note at 2:1 would begin on beat 4, in 3/4 on beat
  // 3, so what was counted in the one can't be written in the other.
  await port.applyProjectOperations({
    operations: [{ type: "project.update", updates: { timeSignature: "3/4" } }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  const input = { ...empty, baseSnapshot, operations: [{ op: "replace_all", text: "N: C4 @2:1 → 1" }] };
  // Calls the tool's body without `run`, which would turn the thrown error into a returned one.
  await expect((editRavoscriptToolEntry.run as ToolBody)(input, contextOf())).rejects.toThrow(/ from 4\/4 to 3\/4 /);
  expect(textOf(3)).toBe("");
});

it("refuses lines of which only a part would be heard", async () => {
  const write = async (text: string) =>
    run(editRavoscriptToolEntry, [{ op: "replace_all", text }], (await inspect()).data.baseSnapshot);
  // The first has a backslash and an "n" in it and no line break, so it is a single line. In each,
  // the start reads as a note and the rest doesn't; writing just the start would lose notes or
  // details without a word.
  const refused = [
    "N: C4 @1:1 → 1\\nN: E4 @1:2 → 1",
    "N: C4 @1:1 → 1, N: E4 @1:2 → 1",
    "N: C4 @1:1 → 1 ~0.8",
    "N: C4 @1:1:240 → 1",
  ];
  for (const text of refused) {
    const message = `Only a part can be read of "${text}".`;
    expect(await write(text)).toMatchObject({ code: "PATCH_FAILED", message: expect.stringContaining(message) });
  }
  expect(textOf(1)).toBe("N: C4 @1:1 → 1");
  // What the notation does take: an ASCII arrow, a fraction as length, a velocity, a comment at
  // the end, and a rest.
  expect(await write("N: D4 @1:1 -> 1/4 ~80 // soft\nN: rest @2:1 → 4")).toHaveProperty("version");
});

it("says when the notes aren't heard for a mute, or for another track's solo", async () => {
  const warningsAfter = async (trackId: string, updates: object) => {
    await port.applyProjectOperations({
      operations: [{ type: "track.update", trackId, updates }],
      expectedWorkingGeneration: port.getWorkingGeneration(),
    });
    // Each call raises the notes by a semitone, so there is a real change to warn about.
    const raise = [{ op: "transpose", target: { kind: "all" }, semitones: 1 }];
    return run(transformMidiToolEntry, raise, (await inspect()).data.baseSnapshot);
  };
  const [own, other] = [testTrack(1).id, testTrack(2).id];
  const soloed = ["Another track is soloed, so this one isn't heard."];
  // The updates add up within this test. The other track's solo stays on, soloing this one too
  // makes it heard again, and the mute then silences it in spite of its own solo.
  expect(await warningsAfter(other, { solo: true })).toHaveProperty("warnings", soloed);
  expect(await warningsAfter(own, { solo: true })).not.toHaveProperty("warnings");
  expect(await warningsAfter(own, { muted: true })).toHaveProperty("warnings", ["The track is muted."]);
});

it("says when new notes aren't heard, since the clip plays a later part of its text", async () => {
  await write(oneNoteEachBar(4), 16);
  // Offset 8 is 3:1 of the text and 8 beats reach to 5:1. In the song, beats 40 to 48 are 11:1 to
  // 13:1. Bars 1 and 2 of the text stay written, but silent.
  const patch = { startBeat: 40, contentOffsetBeats: 8, lengthBeats: 8 };
  await port.applyProjectOperations({
    operations: [{ type: "clip.update", clipId: testClip(1).id, patch }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  const writeAnew = async (text: string) =>
    run(editRavoscriptToolEntry, [{ op: "replace_all", text }], (await inspect()).data.baseSnapshot);
  const unheard = (count: string) => [
    `Not heard: ${count} new or changed notes. The clip plays its text from 3:1 to 5:1 alone, which is from 11:1 to 13:1 in the song. That is right for notes of a part that was cut off before.`,
  ];
  expect(await writeAnew("N: D4 @1:1 → 4\nN: E4 @2:1 → 4")).toHaveProperty("warnings", unheard("2 of 2"));
  expect(await writeAnew("N: D4 @2:1 → 4\nN: F4 @3:1 → 4")).toHaveProperty("warnings", unheard("1 of 2"));
  expect(await writeAnew("N: D4 @3:1 → 4\nN: E4 @4:1 → 4")).not.toHaveProperty("warnings");
  const whole = oneNoteEachBar(4).replaceAll("C4", "G4");
  // The text before had notes in bars 3 and 4 alone, so bars 1 and 2 are newly written, and those
  // are the two that aren't heard.
  expect(await writeAnew(whole)).toHaveProperty("warnings", unheard("2 of 4"));
  // All four notes change, but each keeps its start. That counts as an edit of the whole text in
  // place, so its silent part is no news.
  expect(await writeAnew(whole.replaceAll("G4", "A4"))).not.toHaveProperty("warnings");
  await writeAnew(whole);
  expect(await writeAnew(`${whole}\nN: D4 @3:2 → 1\nN: E4 @3:3 → 1`)).not.toHaveProperty("warnings");
  // Compared with the line above, D4 has moved to 3:3 and E4 to 2:3. Both count as new, and only
  // the E4 lies before the part that is played.
  expect(await writeAnew(`${whole}\nN: D4 @3:3 → 1\nN: E4 @2:3 → 1`)).toHaveProperty("warnings", unheard("1 of 2"));
  // What it takes the place of wasn't heard either.
  const crash = `${whole.replace("G4 @2:1", "C#3 @2:1")}\nN: F4 @3:4 → 1`;
  expect(await writeAnew(crash)).toHaveProperty("warnings", unheard("1 of 2"));

  const { baseSnapshot } = (await writeAnew(whole.replaceAll("→ 1", "→ 1.0 ~100"))) as { baseSnapshot: string };
  // Beats 8 to 12 are bar 3, which is heard. Deleting its note changes the song but writes no
  // note, so the silent lines that remain mustn't be counted as new, however the transform spells
  // them.
  const third = { kind: "beat_range", startBeat: 8, endBeat: 12, expectedNoteCount: 1 };
  const deleted = await run(transformMidiToolEntry, [{ op: "delete_range", target: third }], baseSnapshot);
  expect(deleted).toHaveProperty("changedBars");
  expect(deleted).not.toHaveProperty("warnings");
});

it("says when notes reach over the edges of a cut clip, where they are silent", async () => {
  await write(oneNoteEachBar(4), 8);
  // The clip plays beats 4 to 12 of its text, which are bars 2 and 3, and in the song beats 36 to
  // 44.
  const place = { startBeat: 36, contentOffsetBeats: 4, lengthBeats: 8 };
  await port.applyProjectOperations({
    operations: [{ type: "clip.update", clipId: testClip(1).id, patch: place }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  const edit = async (bar: number, newText: string) => {
    // Finds the line by its place among the notes, so each edit has to leave one note for each
    // bar, in the same order.
    const oldText = parseRavoScript(textOf(1), "4/4").notes[bar - 1]!.sourceLine;
    return run(editRavoscriptToolEntry, [{ op: "replace", oldText, newText }], (await inspect()).data.baseSnapshot);
  };
  // The clip begins with bar 10, and ends with bar 11.
  const brokenOff = [
    expect.stringMatching(/^Notes break off at the clip's end, at 12:1 in .* lengthen again those notes/),
  ];
  // Ends on beat 12, exactly at the clip's edge, so nothing is cut.
  expect(await edit(3, "N: C4 @3:1 → 4")).not.toHaveProperty("warnings");
  expect(await edit(3, "N: D4 @3:1 → 7")).toHaveProperty("warnings", brokenOff);
  // The D4 before reached just as far over the edge. The break isn't new, so it isn't told twice.
  expect(await edit(3, "N: E4 @3:1 → 7 ~80")).not.toHaveProperty("warnings");
  // What was cut off goes on with the same note, and ends it in the text: it is still short when that is gone.
  await edit(4, "N: E4 @4:1 → 4");
  // The E4 at 4:1 ends this one after 4 beats, right at the clip's edge. In the text it no longer
  // reaches over, and yet the warning has to come, as the agent asked for 8.
  expect(await edit(3, "N: E4 @3:1 → 8")).toHaveProperty("warnings", brokenOff);
  expect(textOf(1)).toContain("N: E4 @3:1 → 4");
  const struckLater = [
    expect.stringMatching(/^Notes that begin before the clip's start are struck there, at 10:1 in /),
  ];
  // Begins at beat 3.5 and lasts to 5, over the clip's start at 4: the player strikes it there,
  // half a beat late.
  expect(await edit(2, "N: C4 @1:4.5 → 1.5")).toHaveProperty("warnings", struckLater);

  // Where the next clip begins, it can't be resized.
  await port.applyProjectOperations({
    operations: [{ type: "clip.update", clipId: testClip(1).id, patch: { startBeat: 40 } }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  expect(await edit(3, "N: F4 @3:1 → 8")).toHaveProperty("warnings", [expect.stringMatching(/next clip begins there/)]);

  // A drum sounds on.
  const trackId = testTrack(1).id;
  await port.applyProjectOperations({
    operations: [{ type: "track.update", trackId, updates: { instrumentId: "AcousticDrumKit", deviceKind: "drums" } }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  // Begins at beat 11 and would last to 19, far over the end at 12. A drum hit isn't held, so only
  // its start matters.
  expect(await edit(3, "N: C#3 @3:4 → 8")).not.toHaveProperty("warnings");
  // A hit whose start was cut off is still struck at the clip's start, so this is told for drums
  // as well.
  expect(await edit(2, "N: C#3 @1:4 → 2")).toHaveProperty("warnings", [
    expect.stringMatching(/ are struck there, at 11:1 in /),
  ]);
  // The next clip begins there.
  const whole = { startBeat: 32, contentOffsetBeats: 0, lengthBeats: 16, ravoscript: oneNoteEachBar(4) };
  await port.applyProjectOperations({
    operations: [{ type: "clip.update", clipId: testClip(1).id, patch: whole }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  // The hit lasts from beat 15 to 17, while the clip ends at 16 and Clip 3 follows. For a drum
  // that is no break either.
  expect(await edit(4, "N: C#3 @4:4 → 2")).not.toHaveProperty("warnings");
});

// The clip plays beats 4 to 12 of its text. In the first case, humanizing may push chords a few
// hundredths over either edge. In the second, the chord at 3:2.9 goes to 3:3; it rang over the end
// before, to 13.9, and now does so to 14. Neither is worth a warning.
it.each([
  [
    "loosened on the bars where it was cut",
    ["1:1", "2:1", "3:1", "4:1"],
    { op: "humanize", seed: 1, timingBeats: 0.05, velocityAmount: 8 },
  ],
  ["put on a beat from which they ring on over its end", ["1:1", "3:2.9"], { op: "quantize", gridBeats: 1 }],
])("doesn't say that a cut clip breaks off chords that are only %s", async (_, places, operation) => {
  const chords = places.flatMap((place) => ["C4", "E4", "G4"].map((pitch) => `N: ${pitch} @${place} → 4`));
  const patch = { contentOffsetBeats: 4, lengthBeats: 8, ravoscript: chords.join("\n") };
  await port.applyProjectOperations({
    operations: [{ type: "clip.update", clipId: testClip(1).id, patch }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  const operations = [{ ...operation, target: { kind: "all" } }];
  const edited = await run(transformMidiToolEntry, operations, (await inspect()).data.baseSnapshot);
  expect(edited).toHaveProperty("changedBars");
  // Looks only for warnings that begin with "Notes ", as those about the edges do. Others may be
  // there.
  expect(edited).not.toHaveProperty("warnings", expect.arrayContaining([expect.stringMatching(/^Notes /)]));
});

/**
 * Stands below the tests that use it, which works as their bodies run only after the whole module
 * is loaded.
 */
const oneNoteEachBar = (bars: number) => Array.from({ length: bars }, (_, bar) => `N: C4 @${bar + 1}:1 → 1`).join("\n");
/**
 * Expects the version of a fresh Clip 1, so it has to be the first change to that clip in a test.
 * The length isn't derived from the text: with the default, a text of many bars plays only its
 * first one in 4/4.
 */
function write(ravoscript: string, lengthBeats = 4) {
  const { id: clipId, version: expectedVersion } = testClip(1);
  return port.applyProjectOperations({
    operations: [{ type: "clip.content.replace", clipId, expectedVersion, ravoscript, lengthBeats }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
}

it("reads a long clip in pieces, and lets nobody rewrite it who has read only one", async () => {
  // About 35,000 characters, so that one reading can't show them all.
  await write(oneNoteEachBar(2000));
  const { ravoscript, ...first } = (await inspect()).data;
  expect(ravoscript.length).toBeLessThanOrEqual(24_000);
  // There is one line for each bar, so the number of lines is also the last bar shown.
  const through = ravoscript.split("\n").length;
  expect(first).toMatchObject({ shownBars: { start: 1, end: through, last: 2000 } });
  // The end that is asked for lies behind the text and is brought back to the last bar.
  const { data } = await inspect({ bars: { start: 1999, end: 2400 } });
  expect(data).toMatchObject({
    ravoscript: "N: C4 @1999:1 → 1\nN: C4 @2000:1 → 1",
    shownBars: { start: 1999, end: 2000 },
  });

  const rewrite = { op: "replace_all", text: "N: D4 @1999:1 → 1" };
  const refused = { code: "PATCH_FAILED", message: expect.stringContaining("would delete the others") };
  expect(await run(editRavoscriptToolEntry, [rewrite], data.baseSnapshot)).toMatchObject(refused);
  const replace = { op: "replace", oldText: "N: C4 @1999:1", newText: "N: D4 @1999:1" };
  const edited = (await run(editRavoscriptToolEntry, [replace], data.baseSnapshot)) as { baseSnapshot: string };
  expect(textOf(1).match(/C4/g)).toHaveLength(1999);
  // The token that an edit hands out keeps the mark that only a part was read. Otherwise a small
  // replacement would open the way to deleting 1,999 bars unseen.
  expect(await run(editRavoscriptToolEntry, [rewrite], edited.baseSnapshot)).toMatchObject(refused);
});

it("reads bars with the notes that were played just before them, and replaces what it has read wherever that stands", async () => {
  const [early, right, left] = ["N: C4 @1:4.98 → 1", "N: E4 @2:2 → 1", "N: C3 @2:1 → 1"];
  // The bars aren't in order here: the C3 of bar 2 stands last. The C4 at 1:4.98 is a hair early
  // for 2:1 and is read with bar 2, while the G4 at 2:4.98 belongs to bar 3 for the same reason.
  await write(["N: G4 @1:1 → 1", early, right, "N: G4 @2:4.98 → 1", "N: A4 @3:1.5 → 1", left].join("\n"), 12);
  const { ravoscript, baseSnapshot } = (await inspect({ bars: { start: 2, end: 2 } })).data;
  expect(ravoscript).toBe([early, right, left].join("\n"));
  // The three lines don't stand together in the clip's text. The replacement has to find each of
  // them, put the new line where the first was, and leave the lines between as they are.
  const replace = { op: "replace", oldText: ravoscript, newText: "N: D4 @2:1 → 4" };
  await run(editRavoscriptToolEntry, [replace], baseSnapshot);
  expect(textOf(1)).toBe("N: G4 @1:1 → 1\nN: D4 @2:1 → 4\nN: G4 @2:4.98 → 1\nN: A4 @3:1.5 → 1");
});

it("names the notes from earlier bars that still sound in those that are read", async () => {
  // Counted from 0, the A2 ends at beat 4, just when bar 2 begins, so it isn't held there. The A3
  // lasts to beat 12 and fills bars 2 and 3, and the E4 ends at 7.5, within bar 2. The rest is as
  // long as a note but makes no sound, so it is never named.
  await write(
    ["N: A2 @1:1 → 4", "N: rest @1:2 → 9", "N: A3 @1:3 → 10", "N: E4 @1:4 → 4.5", "N: C4 @4:1 → 1"].join("\n"),
    16,
  );
  const heldIn = async (bar: number) => (await inspect({ bars: { start: bar, end: bar } })).data;
  expect(await heldIn(2)).toMatchObject({ ravoscript: "", heldNotes: "N: A3 @1:3 → 10\nN: E4 @1:4 → 4.5" });
  expect(await heldIn(3)).toMatchObject({ ravoscript: "", heldNotes: "N: A3 @1:3 → 10" });
  expect(await heldIn(4)).not.toHaveProperty("heldNotes");
});

it("lets an empty or short clip be rewritten after the bars that it has were read", async () => {
  const rewrite = async (text: string) => {
    const { baseSnapshot, ...read } = (await inspect({ bars: { start: 1, end: 4 } })).data;
    // Without shownBars the clip counts as read in full, which is what allows the `replace_all`
    // below. Asking for more bars than there are mustn't make it a partial reading.
    expect(read).not.toHaveProperty("shownBars");
    await run(editRavoscriptToolEntry, [{ op: "replace_all", text }], baseSnapshot);
    expect(textOf(1)).toBe(text);
  };
  await write("");
  await rewrite("N: D4 @2:1 → 1");
  await rewrite("N: E4 @1:1 → 1");
});

it("edits the part of a split clip that it plays, when the whole text is too long for that", async () => {
  // Only bar 1 of the 9,000 is played, as the clip is 4 beats long.
  await write(oneNoteEachBar(9000));
  const { baseSnapshot } = (await inspect({ bars: { start: 1, end: 1 } })).data;
  const moved = { op: "transpose", target: { kind: "all" }, semitones: 2 };
  // "All" then means the notes that are played: one C4 becomes D4, and the 8,999 behind the clip's
  // end stay.
  expect(await run(transformMidiToolEntry, [moved], baseSnapshot)).toMatchObject({ changedBars: "bar 9" });
  expect(textOf(1).match(/C4/g)).toHaveLength(8999);
  expect(textOf(1)).toContain("N: D4 @1:1 → 1");
});

it("says when the track has got more notes than can be played", async () => {
  const { id: clipId, version: expectedVersion, trackId } = testClip(3);
  const clip = {
    id: uuid("c", 9),
    trackId,
    name: "Intro",
    startBeat: 0,
    lengthBeats: 4,
    ravoscript: oneNoteEachBar(1),
  };
  // Clip 3 has to go, as Clip 1 becomes far longer than the 16 beats before it. The new clip adds
  // one note to the same track, which shows that the limit counts for the track and not for the
  // clip.
  await port.applyProjectOperations({
    operations: [
      { type: "clip.delete", clipId, expectedVersion },
      { type: "clip.create", clip },
    ],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  // 8,191 notes and the one of the Intro make 8,192, just what can be played. The edit below adds
  // one more.
  await write(oneNoteEachBar(8191), 4 * 8191);
  const { baseSnapshot } = (await inspect({ bars: { start: 1, end: 1 } })).data;
  const add = { op: "replace", oldText: "N: C4 @1:1 → 1", newText: "N: C4 @1:1 → 1\nN: E4 @1:1 → 1" };
  expect(await run(editRavoscriptToolEntry, [add], baseSnapshot)).toMatchObject({
    warnings: [expect.stringMatching(/has 8,193 notes, and one track can play 8,192/)],
  });
});

it("makes a clip longer for its notes, but not into the next one, and says so", async () => {
  const rewrite = async (text: string) =>
    run(editRavoscriptToolEntry, [{ op: "replace_all", text }], (await inspect()).data.baseSnapshot);
  const brokenOff = "Notes break off at the clip's end: the track's next clip begins there.";
  // The last note begins at beat 15 and would end at 17. The clip grows to 16, where Clip 3
  // begins, and the note breaks off there.
  expect(await rewrite(`${oneNoteEachBar(4)}\nN: C4 @4:4 → 2`)).toMatchObject({
    warnings: ["The clip has grown to 16 beats, to hold its notes.", brokenOff],
  });
  expect(port.getSnapshot().entities.clips.get(testClip(1).id)).toMatchObject({ lengthBeats: 16 });
  // The clip can't grow to 24 beats, so bars 5 and 6 of the text stay outside it.
  expect(await rewrite(oneNoteEachBar(6).replaceAll("C4", "G4"))).toMatchObject({
    warnings: [
      expect.stringMatching(/^Not heard: 2 of 6 .+ from 1:1 to 5:1 alone, which is from 9:1 to 13:1 in the song\./),
    ],
  });
});

it("keeps a loop as long as it was when its notes are moved a little over its end", async () => {
  const { baseSnapshot } = (await inspect()).data;
  // All three notes end on beat 8, which is the loop's length, so any shift to a later time
  // reaches over it.
  const text = ["N: C4 @1:1 → 8", "N: D4 @1:1 → 8", "N: E4 @1:1.1 → 7.9"].join("\n");
  const written = await run(editRavoscriptToolEntry, [{ op: "replace_all", text }], baseSnapshot);
  const target = { kind: "all" };
  const loosened = [
    { op: "transpose", target, semitones: -12 },
    { op: "humanize", target, seed: 7, timingBeats: 0.05, velocityAmount: 4 },
  ];
  const moved = await run(transformMidiToolEntry, loosened, (written as { baseSnapshot: string }).baseSnapshot);
  const clip = port.getSnapshot().entities.clips.get(testClip(1).id)!;
  expect([clip.lengthBeats, clip.ravoscript === text]).toEqual([8, false]);
  const ends = parseRavoScript(clip.ravoscript, "4/4").notes.map((note) => note.startBeats + note.durationBeats);
  // Notes that were moved over the end are cut back to it, and the clip keeps its 8 beats instead
  // of growing for some hundredths.
  expect(Math.max(...ends)).toBeCloseTo(8);
  // A cut length is rounded too, so no long decimals get into the text.
  expect(clip.ravoscript).not.toMatch(/→ \d+\.\d{4}/);
  expect(moved).not.toHaveProperty("warnings");
});

it("keeps also a loop in 6/8 as long as it was that ends with a third of a bar", async () => {
  await port.applyProjectOperations({
    operations: [{ type: "project.update", updates: { timeSignature: "6/8" } }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  // 9 quarter notes are three bars of 6/8. The E4 begins 1.556 dotted quarters into bar 3, at 6 +
  // 2.334 = 8.334, and ends at 9.001. That thousandth comes from rounding thirds and mustn't make
  // a fourth bar.
  const text = ["N: C4 @1:1 → 9", "N: D4 @1:1 → 9", "N: E4 @3:2.556 → 0.667"].join("\n");
  const written = await run(
    editRavoscriptToolEntry,
    [{ op: "replace_all", text }],
    (await inspect()).data.baseSnapshot,
  );
  const lengthOf = () => port.getSnapshot().entities.clips.get(testClip(1).id)!.lengthBeats;
  expect(lengthOf()).toBe(9);
  const loosened = [{ op: "humanize", target: { kind: "all" }, seed: 7, timingBeats: 0.05, velocityAmount: 4 }];
  await run(transformMidiToolEntry, loosened, (written as { baseSnapshot: string }).baseSnapshot);
  expect(lengthOf()).toBe(9);
});

it("counts a note that is written a hair before a bar, as thirds of a beat are, to that bar", async () => {
  const { id: clipId, version: expectedVersion, trackId } = testClip(1);
  await port.applyProjectOperations({
    operations: [
      { type: "project.update", updates: { timeSignature: "6/8" } },
      { type: "clip.move", clipId, trackId, startBeat: 31, expectedVersion },
    ],
    expectedWorkingGeneration: port.getWorkingGeneration(),
  });
  const { baseSnapshot } = (await inspect()).data;
  // In 6/8 a bar lasts 3 quarter notes, so bar 12 begins at beat 33. The E4 lies 1.333 × 1.5 =
  // 1.9995 behind the clip's start at 31, at 32.9995. Taken strictly that is bar 11, but it is
  // meant for, and heard as, the start of bar 12.
  const add = { op: "replace_all", text: "N: C4 @1:1 → 1\nN: E4 @1:2.333 → 1" };
  expect(await run(editRavoscriptToolEntry, [add], baseSnapshot)).toMatchObject({ changedBars: "bar 12" });
});

it("answers a repeated call from what the first one stored, and no other tool's", async () => {
  const { baseSnapshot } = (await inspect()).data;
  const context = contextOf();
  const rewrite = [{ op: "replace_all", text: "N: G4 @1:1 → 8" }];
  const first = await run(editRavoscriptToolEntry, rewrite, baseSnapshot, context);
  // Same context, so the same clientOpId. The token is stale by now, but the stored receipt
  // answers before that could be refused.
  const again = await run(editRavoscriptToolEntry, rewrite, baseSnapshot, context);
  const { sourceDiff, version } = first as { sourceDiff: object; version: number };
  expect(again).toMatchObject({ idempotent: true, reinspectRequired: true, sourceDiff, version });
  // The version is still that of the first call, so the edit was applied once.
  expect(port.getSnapshot().entities.clips.get(testClip(1).id)).toMatchObject({ version, lengthBeats: 8 });
  const moved = [{ op: "transpose", target: { kind: "all" }, semitones: 2 }];
  expect(await run(transformMidiToolEntry, moved, baseSnapshot, context)).toMatchObject({
    message: 'clientOpId belongs to tool "edit_ravoscript", not "transform_midi". Use a fresh tool call id.',
  });
});

it("never calls an edit a failure that stands", async () => {
  const { baseSnapshot } = (await inspect()).data;
  // Commits for real, and only then makes the next draw of random bytes throw. So the failure hits
  // the minting of the new token, when the edit already stands. The mock works once, and later
  // draws are real again.
  const commit: ProjectToolPort = {
    ...port,
    async applyProjectOperations(request) {
      const receipt = await port.applyProjectOperations(request);
      vi.spyOn(crypto, "getRandomValues").mockImplementationOnce(() => {
        throw new Error("No entropy");
      });
      return receipt;
    },
  };
  const patch = [{ op: "replace", oldText: "C4", newText: "D4" }];
  // An error here would make the agent repeat an edit that is already stored. It gets a result
  // with a warning instead, and no token.
  expect(await run(editRavoscriptToolEntry, patch, baseSnapshot, contextOf({ port: commit }))).toMatchObject({
    reinspectRequired: true,
    warnings: [expect.stringMatching(/^Fresh baseSnapshot could not be minted after commit \(No entropy\)\. Mutation/)],
  });
  expect(textOf(1)).toContain("D4");
});

// In order: the text is what it was before; "1" occurs three times in the line, so it is unclear
// which is meant; beat 4 of bar 0 lies before the clip's start; and there is no operation at all.
it.each<[string, string, object[]]>([
  ["NO_OP", "edit_ravoscript rejected: no_op at operations[0]: ", [{ op: "replace_all", text: "N: C4 @1:1 → 1" }]],
  ["PATCH_FAILED", "ambiguous_match at ", [{ op: "replace", oldText: "1", newText: "2" }]],
  ["PATCH_FAILED", "No note can begin before its clip", [{ op: "replace_all", text: "N: C4 @0:4 → 1" }]],
  ["INVALID_INPUT", "", []],
])("refuses with %s, and changes nothing", async (code, message, operations) => {
  const { baseSnapshot, ravoscript } = (await inspect()).data;
  const refusal = await run(editRavoscriptToolEntry, operations, baseSnapshot);
  expect(refusal).toMatchObject({ code, message: expect.stringContaining(message) });
  expect(textOf(1)).toBe(ravoscript);
});

it("says how to write an upbeat when copies would lie before the clip", async () => {
  const target = { kind: "beat_range", startBeat: 0, endBeat: 4, expectedNoteCount: 1 };
  // The note begins at beat 0, so its copy would begin at -1, where a clip's text has no place for
  // it.
  const early = [{ op: "duplicate_range", target, offsetBeats: -1 }];
  expect(await run(transformMidiToolEntry, early, (await inspect()).data.baseSnapshot)).toMatchObject({
    code: "TRANSFORM_FAILED",
    message: expect.stringMatching(/Copies of 1 note\(s\) would begin before beat 0\. .+ For an upbeat, /),
  });
});

it("tells of an audio clip what it has, and gives out no token for a clip that changes", async () => {
  // The name is found in spite of its spaces and small letters.
  const vocals = await inspect({ trackName: "Track 2", clipName: " vocals " });
  expect(vocals).toMatchObject({
    data: { expansion: "compact", audioState: { gainDb: 0 }, asset, omissions: [{ field: "ravoscript" }] },
    warnings: [{ message: expect.stringMatching(/^Clip Track 2 \/ Vocals is audio-backed/) }],
  });
  expect(vocals.data).not.toHaveProperty("baseSnapshot");
  expect(await inspect({ clipName: "Chorus" })).toMatchObject({ error: { code: "ENTITY_NOT_FOUND" } });

  // Bound to its owner, since the native method can't be called without it. The mock below changes
  // the clip while the digest for the token is being made, so that the text read is no longer the
  // one stored.
  const digest = crypto.subtle.digest.bind(crypto.subtle);
  vi.spyOn(crypto.subtle, "digest").mockImplementationOnce(async (...input) => {
    await port.applyProjectOperations({
      operations: [{ type: "clip.update", clipId: testClip(1).id, patch: { startBeat: 8 } }],
      expectedWorkingGeneration: port.getWorkingGeneration(),
    });
    return digest(...input);
  });
  expect(await inspect()).toMatchObject({ status: "failure", error: { code: "REVISION_CONFLICT", retryable: true } });
});

it("shows where a text changed", () => {
  // "ab" is the same from the front and "c" from the back, so only the "X" between them counts as
  // added.
  expect(diffClipSource("abc", "abXc")).toMatchObject({
    changeStart: 2,
    removedChars: 0,
    addedChars: 1,
    previewBefore: "abc",
    previewAfter: "abXc",
  });
  const long = "-".repeat(100);
  // The preview keeps 24 characters on either side of the change, with an ellipsis where the text
  // was cut.
  expect(diffClipSource(`${long}a${long}`, `${long}${long}`)).toMatchObject({
    changeStart: 100,
    removedChars: 1,
    previewBefore: `…${"-".repeat(24)}a${"-".repeat(24)}…`,
  });
});
