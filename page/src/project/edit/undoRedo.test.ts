/*
 * Drives undo and redo through a studio page opened for testing, and checks the clips and tracks
 * shown, the lengths of the two history stacks and the notices given. Each test starts with a
 * freshly opened project, edits it with or without a history entry (without one stands for
 * somebody else's edit), then presses undo or redo. Many tests start several presses and edits
 * without awaiting them, so the order of the calls is what is being tested. Others intercept the
 * page's requests to look at the view mid-request, hold back an answer, or make the store refuse
 * or fall silent.
 */
import type { HistoryDirection } from "@corvane/agent";
import { entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { getAppView, subscribeAppView } from "../../appState/appView.ts";
import { shellStore } from "../../appState/shellSlice.ts";
import { closeProjectProjection } from "../core/adoption/publishProjection.ts";
import { submitClipUpdate } from "../core/commands/clipCommands.ts";
import { getHistoryAvailability } from "../core/history/historyAvailability.ts";
import { beginHistoryGesture } from "../core/history/historyGesture.ts";
import { type HistoryNotice, onHistoryNotice } from "../core/history/historyNotice.ts";
import { reserveHistoryPlace } from "../core/history/reserveHistoryPlace.ts";
import { currentHistory, type HistoryScope, STEPS_AT_HAND } from "../core/history/undoHistory.ts";
import { submitProjectOps } from "../core/mutations/submitProjectMutation.ts";
import { changeProjectMeter } from "../core/mutations/submitResolvedCommand.ts";
import { openProject, openStudioPage, type StudioPage } from "../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../core/testing/projects.ts";
import { markAgentProjectChangeSeen } from "./analytics/changeDisposition.ts";
import { type HistoryApplied, onHistoryApplied } from "./runHistoryStep.ts";
import { redoLastChange, undoLastChange } from "./undoRedo.ts";

const [VERSE, CHORUS] = [11, 12].map(testId);
/**
 * The channel that undo and redo send on. A change of meter goes through it as well, so
 * interceptors that count requests are set only after such a change.
 */
const RESTORE = "localproject/apply-resolved-command";

let page: StudioPage;
let projectId: string;
/**
 * Counted up for every project opened, so that no test meets the history of an earlier one.
 */
let projectNumber = 400_000;
let notices: HistoryNotice[];
let applied: HistoryApplied[];

beforeAll(async () => {
  page = await openStudioPage();
  // Registered once for all tests. The callbacks read the variables when they run, so they fill
  // the new arrays that are assigned before each test.
  onHistoryNotice((notice) => notices.push(notice));
  onHistoryApplied((event) => applied.push(event));
});
afterAll(() => page.close());
beforeEach(async () => {
  [notices, applied] = [[], []];
  projectNumber += 1;
  projectId = testId(projectNumber);
  // Clip 11 starts at beat 0 and clip 12 at beat 8 on the same track. Moving clip 11 to beat 8 is
  // therefore refused, which the tests use as an edit that fails, while beat 20 is free.
  await openProject(testProject(projectId, [testTrack(1)], [testClip(11, 1), testClip(12, 1, { startBeat: 8 })]));
});
afterEach(() => {
  // Taken off before the project closes, so that a test's interceptor can't answer for the next
  // one.
  page.intercept(null);
  closeProjectProjection(projectId, { wasActive: true });
});

/**
 * Reads the view at the moment of the call, and gives undefined while the clip is gone.
 */
const name = (id = VERSE) => getAppView().entities.clips.get(id)?.name;
const edit = (fields: object, clipId = VERSE, scope?: HistoryScope) => {
  // The version is read at the call, so edits made one after the other each build on what the view
  // holds by then.
  const { version } = getAppView().entities.clips.get(clipId)!;
  const history = scope ? ({ label: "note-edit", scope } as const) : ({ label: "arrangement" } as const);
  return submitClipUpdate(projectId, clipId, version, fields, { history });
};
const rename = (to: string) => edit({ name: to });
/** As long as it is at 120 beats per minute. */
function recording(number: number, sourceDurationSeconds: number, startBeat: number) {
  const asset = { assetId: testId(90), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 10 };
  const sound = { sourceStartSeconds: 0, sourceDurationSeconds, gainDb: 0, reversed: false };
  const audioState = { version: 1, ...sound, fadeInSeconds: 0, fadeOutSeconds: 1 } as const;
  // At 120 beats per minute a second holds 2 beats: a sound of 10 seconds is 20 beats long.
  return testClip(number, 1, { asset, audioState, lengthBeats: 2 * sourceDurationSeconds, startBeat });
}
async function openTakes(takes: readonly ReturnType<typeof testClip>[]) {
  projectNumber += 1;
  projectId = testId(projectNumber);
  await openProject(testProject(projectId, [testTrack(1, { trackKind: "audio" })], takes));
}
/**
 * The lengths of the undo and redo stacks, in this order.
 */
const stacks = () => [currentHistory()?.undo.length, currentHistory()?.redo.length];

describe("undo and redo", () => {
  it("take one change after the other, show it at once, and lead back", async () => {
    await rename("one");
    await rename("two");
    // Both are pressed before either is done. After the first, one rename is still on the undo
    // stack: [1, 1].
    const presses = [undoLastChange(), undoLastChange()];
    await presses[0];
    expect([name(), stacks()]).toEqual(["one", [1, 1]]);
    await presses[1];
    expect([name(), stacks()]).toEqual(["Clip 11", [0, 2]]);
    await redoLastChange();
    await redoLastChange();
    await undoLastChange();
    expect([name(), stacks()]).toEqual(["one", [1, 1]]);
    expect(applied.map(({ direction }) => direction)).toEqual(["undo", "undo", "redo", "redo", "undo"]);
    expect(notices).toEqual([]);

    let shown: string | undefined;
    page.intercept((channel, _, send) => {
      // Looks at the name while the request is on its way, before the store has answered, to prove
      // that the page doesn't wait for it.
      if (channel === RESTORE) shown = name();
      return send();
    });
    await redoLastChange();
    expect(shown).toBe("two");
  });

  it("show the lane that a fader has switched off together with its level", async () => {
    const trackId = testId(1);
    const lane = testLane(testId(7), { kind: "track", trackId, param: "volume" }, 0);
    // Created without a history entry, so that the fader move below is the only step that undo can
    // take.
    await submitProjectOps(projectId, [{ type: "automation.lane.create", lane }], {});
    const move: ProjectOperation[] = [
      { type: "automation.lane.setEnabled", laneId: lane.id, enabled: false },
      { type: "track.update", trackId, updates: { volume: 0.5 } },
    ];
    // Both operations go in one submission and so make one step: a single undo has to bring back
    // the lane and the level together.
    await submitProjectOps(projectId, move, {}, { history: { label: "mixer" } });
    const look = () => {
      const { automationLanes, tracks } = getAppView().entities;
      return [automationLanes.get(lane.id)?.enabled, tracks.get(trackId)?.volume];
    };
    expect(look()).toEqual([false, 0.5]);
    let shown: unknown;
    page.intercept((channel, _, send) => {
      if (channel === RESTORE) shown = look();
      return send();
    });
    await undoLastChange();
    // What was shown when the request left must already equal the final state. Were only the level
    // shown early, the lane would lag behind until the answer.
    expect(shown).toEqual(look());
  });

  it("show a track's clips only with the track", async () => {
    const shown: unknown[] = [];
    const look = () => [getAppView().entities.tracks.has(testId(1)), name()];
    const deletion = { type: "track.delete", trackId: testId(1) } as const;
    await submitProjectOps(projectId, [deletion], {}, { history: { label: "arrangement" } });
    page.intercept(async (channel, _, send) => {
      if (channel === RESTORE) shown.push(look());
      return send();
    });
    await undoLastChange();
    shown.push(look());
    // The first look is taken as the request leaves, the second when the undo is done. Clip 11
    // must not turn up in the first one, where its track is still missing.
    expect(shown).toEqual([
      [false, undefined],
      [true, "Clip 11"],
    ]);
  });

  it("only name the change when a track came or went with all that is on it", async () => {
    const asked: unknown[] = [];
    const deletion = { type: "track.delete", trackId: testId(1) } as const;
    await submitProjectOps(projectId, [deletion], {}, { history: { label: "arrangement" } });
    page.intercept(async (channel, args, send) => {
      // The bases are what the request carries to say which change is meant. Here they should hold
      // only a name for the store's own record, not the track's content.
      if (channel === RESTORE) asked.push((args[0] as { command: { bases: unknown } }).command.bases);
      return send();
    });
    const shown: unknown[] = [];
    for (const press of [undoLastChange, redoLastChange, undoLastChange]) {
      await press();
      shown.push(name());
    }
    expect([shown, notices]).toEqual([["Clip 11", undefined, "Clip 11"], []]);
    const keptFor = expect.any(String);
    // The direction alternates: undo asks with isTurned false, redo with true, and the second undo
    // with false again.
    expect(asked).toEqual([false, true, false].map((isTurned) => [{ keptFor, isTurned }]));
  });

  it("only name another meter, and send the whole change when the store has no record of it", async () => {
    const notes = () => getAppView().entities.clips.get(VERSE)?.ravoscript;
    // The meter is kept along with the clip's notes, since each press has to lead both back to the
    // same pair: index 0 is before the change, index 1 after it.
    const states = [[getAppView().activeCompositionSettings.timeSignature, notes()]];
    await changeProjectMeter("3/4");
    states.push([getAppView().activeCompositionSettings.timeSignature, notes()]);
    const asked: string[] = [];
    page.intercept(async (channel, args, send) => {
      if (channel !== RESTORE) return send();
      const [step] = (args[0] as { command: { bases: { keptFor?: string }[] } }).command.bases;
      asked.push("keptFor" in step ? "name" : "step");
      // Spoils the name inside the third request itself, so that the store finds no record under
      // it.
      if (asked.length === 3) step.keptFor = "lost";
      return send();
    });
    for (const [press, state] of [
      [undoLastChange, 0],
      [redoLastChange, 1],
      [undoLastChange, 0],
      [redoLastChange, 1],
    ] as const) {
      await press();
      expect([getAppView().activeCompositionSettings.timeSignature, notes()]).toEqual(states[state]);
    }
    // Four presses make five requests. The third press asks by name, fails to find the record, and
    // sends the whole step within the same press; the fourth goes by name again.
    expect([asked, notices]).toEqual([["name", "name", "name", "step", "name"], []]);
  });

  it("say what they have changed before it is rendered, so that what is selected then comes in the same picture", async () => {
    const deletion = { type: "track.delete", trackId: testId(1) } as const;
    await submitProjectOps(projectId, [deletion], {}, { history: { label: "arrangement" } });
    const told: number[] = [];
    const stop = subscribeAppView(({ entities }) => {
      // The microtask runs after the code that published the view. If the event has been counted
      // by then, whoever listens can set the selection before the page is drawn.
      if (entities.tracks.has(testId(1))) queueMicrotask(() => told.push(applied.length));
    });
    await undoLastChange();
    stop();
    // Only the first view that has the track matters; later ones would find the event counted
    // anyway.
    expect(told[0]).toBe(1);
  });

  it("lead back through more changes than the page holds", async () => {
    const count = STEPS_AT_HAND + 3;
    for (let change = 1; change <= count; change += 1) await rename(`${change}`);
    // Only the newest STEPS_AT_HAND steps keep their basis in the page. With 3 more than that, the
    // steps at index 0, 1 and 2 have none, so the last null is at 2.
    expect(
      currentHistory()
        ?.undo.map(({ steps: [{ basis }] }) => basis === null)
        .lastIndexOf(true),
    ).toBe(2);
    // The three oldest undos have to work without a basis in the page, and the first redo must
    // then give "1", the oldest rename.
    for (let change = 0; change < count; change += 1) await undoLastChange();
    expect([name(), stacks(), notices]).toEqual(["Clip 11", [0, count], []]);
    await redoLastChange();
    expect(name()).toBe("1");
  });

  it("go on past a change that the store has given up", async () => {
    await rename("one");
    await edit({ startBeat: 20 });
    // Makes the latest step one whose end the page doesn't know, so that the press has to ask the
    // store about it first.
    Object.assign(currentHistory()!.undo.at(-1)!.steps[0]!, { status: "unknown", basis: null });
    page.intercept(async (channel, _, send) => {
      // Only the question about an earlier change is answered here; the undo itself goes through
      // to the store.
      if (!channel.includes("client-op-id")) return send();
      return { ok: false, error: { code: "MUTATION_GIVEN_UP", message: "It is gone." } };
    });
    await undoLastChange();
    // One press passes over the move that was given up and takes back the rename, so both steps
    // leave the undo stack.
    expect([name(), stacks(), notices]).toEqual(["Clip 11", [0, 2], []]);
  });

  it("keep to the notes of the clip that is asked for", async () => {
    const trackId = testId(1);
    await edit({ ravoscript: "N: C4 @1:1 → 1" }, VERSE, { trackId, clipId: VERSE });
    await edit({ ravoscript: "N: D4 @1:1 → 1" }, CHORUS, { trackId, clipId: CHORUS });
    await rename("one");
    // The notes of clip 11 are the oldest of three steps. The scope makes the press reach below
    // the notes of clip 12 and the rename, and leave both as they are.
    const undo = undoLastChange({ trackId, clipId: VERSE });
    // So that the piano roll's Redo takes a press at once.
    expect(getHistoryAvailability().redoScopes).toContainEqual({ trackId, clipId: VERSE });
    await undo;
    const { clips } = getAppView().entities;
    expect([clips.get(VERSE)?.ravoscript, clips.get(CHORUS)?.ravoscript, name()]).toEqual([
      "",
      "N: D4 @1:1 → 1",
      "one",
    ]);
    // A scope without a clip matches none of the note edits here, so the press does nothing and
    // the stacks stay at [2, 1].
    await undoLastChange({ trackId, clipId: null });
    expect(stacks()).toEqual([2, 1]);
  });

  it("keep what was edited again since, and go on where nothing is left to do", async () => {
    await rename("one");
    await edit({ startBeat: 20 });
    // Submits without a history entry, as somebody else's edit would arrive: it changes the clip
    // but adds no step.
    const others = (fields: object) =>
      submitClipUpdate(projectId, VERSE, getAppView().entities.clips.get(VERSE)!.version, fields);
    await others({ startBeat: 0 });
    // The move has been taken back by hand: the press goes on to the name.
    await undoLastChange();
    // The move has nothing left to undo, so it drops out without becoming a redo; only the rename
    // does, hence [0, 1].
    expect([name(), stacks(), notices]).toEqual(["Clip 11", [0, 1], []]);

    // One step with two fields. The name is overwritten afterwards, so undo returns only the start
    // to 0 and says that it kept the rest.
    await edit({ name: "three", startBeat: 20 });
    await others({ name: "theirs" });
    await undoLastChange();
    expect(getAppView().entities.clips.get(VERSE)).toMatchObject({ name: "theirs", startBeat: 0 });
    // This time the only field of the step was overwritten, so nothing can be undone and the
    // notice is a warning.
    await rename("four");
    await others({ name: "hers" });
    await undoLastChange();
    expect(notices).toEqual([
      { type: "info", message: "Undo kept the parts that were edited again since." },
      { type: "warn", message: "Nothing was undone: those changes were edited again since." },
    ]);

    // Once a change by the agent has been seen, the same warning also offers a way to look at the
    // agent's changes.
    markAgentProjectChangeSeen(projectId);
    await rename("five");
    await others({ name: "the agent's" });
    await undoLastChange();
    expect(notices.at(-1)).toMatchObject({ type: "warn", action: { label: "Agent’s changes" } });
    // Starts from another view, so that the check below proves that the action switches back to
    // the workspace.
    shellStore.getState().setViewMode("falling-notes");
    notices.at(-1)?.action?.run();
    expect(shellStore.getState()).toMatchObject({
      viewMode: "workspace",
      rightPanelOpen: true,
      rightPanelTab: "diffs",
    });
  });

  it("say that other clips are in the place of what can't go back", async () => {
    await edit({ startBeat: 20 });
    // Clip 12 now begins at beat 2, inside the place from beat 0 that clip 11 would need, so the
    // move can't be taken back.
    await submitClipUpdate(projectId, CHORUS, entityVersion(1), { startBeat: 2 });
    await undoLastChange();
    expect(notices).toEqual([{ type: "warn", message: "Nothing was undone: other clips are in that place." }]);
  });

  it("stop when something is edited while more of them wait", async () => {
    for (const each of ["one", "two", "three"]) await rename(each);
    const presses = [undoLastChange(), undoLastChange(), undoLastChange()];
    await presses[0];
    expect(name()).toBe("two");
    // Made while two presses are still waiting. They are dropped, so the stack holds "one", "two"
    // and "mine", and the next undo leads to "two".
    const mine = rename("mine");
    await Promise.all([...presses, mine]);
    expect([name(), stacks()]).toEqual(["mine", [3, 0]]);
    await undoLastChange();
    expect(name()).toBe("two");
  });

  it("lose nothing when a redo follows at once, and an edit that", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    for (const each of ["one", "two", "three"]) await rename(each);
    const undos = [undoLastChange(), undoLastChange()];
    // Redo has to be on offer as soon as undo is pressed, not only when it is done.
    expect(getHistoryAvailability().canRedo).toBe(true);
    // Each round makes two undos and two redos, and puts an edit in after the press with this
    // index has finished. Wherever the edit falls, all three renames must survive beneath it.
    for (const editAfter of [0, 1, 2, 3]) {
      // The splice empties the list and takes over the two undos that the round before left
      // running, so the redos follow them without a pause.
      const presses = [...undos.splice(0), redoLastChange(), redoLastChange()];
      await presses[editAfter];
      await edit({ startBeat: 20 + editAfter });
      await Promise.all(presses);
      expect([name(), start(), stacks()]).toEqual(["three", 20 + editAfter, [4, 0]]);
      await undoLastChange();
      expect([name(), start(), stacks()]).toEqual(["three", 0, [3, 1]]);
      // Not awaited on purpose: the next round starts with these still under way.
      undos.push(undoLastChange(), undoLastChange());
    }
    await Promise.all(undos);
    // The two undos have led to "one". The redo brings "two" back, and the edit lands on top and
    // clears what was left to redo, which gives [3, 0].
    const redo = redoLastChange();
    const mine = edit({ startBeat: 40 });
    await Promise.all([redo, mine]);
    // As after any edit, the rest can't be redone.
    expect([name(), start(), stacks()]).toEqual(["two", 40, [3, 0]]);
    for (const expected of [
      ["two", 0],
      ["one", 0],
    ]) {
      await undoLastChange();
      expect([name(), start()]).toEqual(expected);
    }
  });

  it("keep their order when something is edited between the two keys", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    for (const each of ["one", "two"]) await rename(each);
    await Promise.all([undoLastChange(), edit({ startBeat: 20 }), redoLastChange()]);
    // "two" is back in its place beneath the move, although the redo was pressed after the edit.
    // The next undo therefore takes the move and leaves the name.
    expect([name(), start(), stacks()]).toEqual(["two", 20, [3, 0]]);
    await undoLastChange();
    expect([name(), start(), stacks()]).toEqual(["two", 0, [2, 1]]);
  });

  it("take each other back when an edit overtakes both", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    await rename("one");
    await edit({ startBeat: 20 });
    await Promise.all([
      undoLastChange(),
      undoLastChange(),
      redoLastChange(),
      redoLastChange(),
      edit({ startBeat: 40 }),
    ]);
    // The two undos and two redos cancel out, so the stack is the rename, the move to 20 and the
    // move to 40. The undos that follow lead to 20 and then to 0.
    expect([name(), start(), stacks()]).toEqual(["one", 40, [3, 0]]);
    for (const expected of [20, 0]) {
      await undoLastChange();
      expect([name(), start()]).toEqual(["one", expected]);
    }
    expect(notices).toEqual([]);
  });

  it("take each other back also when an edit has overtaken an earlier undo", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    await rename("one");
    await rename("two");
    // The edit overtakes the first two undos, which then change nothing. The third undo and the
    // redo cancel each other, so both renames and the move stand: [3, 0].
    await Promise.all([
      undoLastChange(),
      undoLastChange(),
      edit({ startBeat: 20 }),
      undoLastChange(),
      redoLastChange(),
    ]);
    expect([name(), start(), stacks()]).toEqual(["two", 20, [3, 0]]);
  });

  it("bring nothing back past an edit that was made between two presses of Redo", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    for (const each of ["one", "two"]) await rename(each);
    await undoLastChange();
    await undoLastChange();
    // The first redo was pressed before the edit and brings "one" back. The edit clears the rest,
    // so the second redo finds nothing and "two" stays away.
    await Promise.all([redoLastChange(), edit({ startBeat: 20 }), redoLastChange()]);
    expect([name(), start(), stacks()]).toEqual(["one", 20, [2, 0]]);
    await undoLastChange();
    expect([name(), start(), stacks()]).toEqual(["one", 0, [1, 1]]);
  });

  it("keep their order when something is edited while the store is at it", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    await edit({ startBeat: 20 });
    await undoLastChange();
    // Answers late, so that the edit comes in between.
    const whileRestoring = async (press: () => Promise<void>, startBeat: number) => {
      // Two promises set the order: the first tells that the request has reached the interceptor,
      // the second holds the answer back until the edit is made.
      const { promise: isSent, resolve: tellSent } = Promise.withResolvers<void>();
      const { promise: mayAnswer, resolve: letAnswer } = Promise.withResolvers<void>();
      page.intercept(async (channel, _, send) => {
        if (channel !== RESTORE) return send();
        tellSent();
        // The store has done its work before the wait, so the edit comes while the page doesn't
        // know of the result yet.
        const reply = await send();
        await mayAnswer;
        return reply;
      });
      const run = press();
      await isSent;
      const mine = edit({ startBeat });
      letAnswer();
      await Promise.all([run, mine]);
      page.intercept(null);
    };
    await whileRestoring(redoLastChange, 40);
    // The redo to 20 counts as older than the edit to 40, so two undos lead to 20 and then to 0.
    expect([start(), stacks()]).toEqual([40, [2, 0]]);
    await undoLastChange();
    expect(start()).toBe(20);
    await undoLastChange();
    expect([start(), stacks(), notices]).toEqual([0, [0, 2], []]);

    await redoLastChange();
    await whileRestoring(undoLastChange, 60);
    // The undo of the move to 20 goes first, then the edit to 60 clears the redo. Only the edit is
    // left, and undoing it gives 0.
    expect([start(), stacks()]).toEqual([60, [1, 0]]);
    await undoLastChange();
    expect([start(), stacks(), notices]).toEqual([0, [0, 1], []]);
  });

  it("still have what could be redone after an edit that was refused", async () => {
    await rename("one");
    await rename("two");
    await undoLastChange();
    await undoLastChange();
    const overlap = () => edit({ startBeat: 8 });
    // Both moves land on clip 12 and are refused. A refused edit must not clear the redo stack as
    // an accepted one does.
    await Promise.all([overlap(), overlap()]);
    expect(stacks()).toEqual([0, 2]);
    const gesture = beginHistoryGesture("arrangement");
    const { version } = getAppView().entities.clips.get(VERSE)!;
    const history = { label: "arrangement", gesture } as const;
    // The same refusal within a gesture, which is sealed without one accepted change and so must
    // leave no step either.
    await submitClipUpdate(projectId, VERSE, version, { startBeat: 8 }, { history });
    gesture.seal();
    await redoLastChange();
    expect([name(), stacks()]).toEqual(["one", [1, 1]]);
    // Of these two only the move to 20 is accepted. It clears the redo stack and joins "one" on
    // the other: [2, 0].
    await Promise.all([overlap(), edit({ startBeat: 20 })]);
    expect(stacks()).toEqual([2, 0]);
  });

  it("wait for a drag that is under way, and then take all of it back", async () => {
    const gesture = beginHistoryGesture("arrangement");
    // Pressed after the drag has begun but before its first move, so it has to wait for the seal.
    // Both moves share the gesture and make one step, which leads from 21 straight to 0.
    const undone = undoLastChange();
    const move = (startBeat: number) =>
      submitClipUpdate(
        projectId,
        VERSE,
        entityVersion(1),
        { startBeat },
        { history: { label: "arrangement", gesture } },
      );
    await move(20);
    await move(21);
    gesture.seal();
    await undone;
    expect([getAppView().entities.clips.get(VERSE)?.startBeat, stacks()]).toEqual([0, [0, 1]]);
  });

  it.each(["edit", "drag"])("take nothing else back when the %s that they were pressed for is refused", async (way) => {
    for (const each of ["one", "two", "three"]) await rename(each);
    await undoLastChange();
    const gesture = beginHistoryGesture("arrangement");
    const overlap = () => {
      const { version } = getAppView().entities.clips.get(VERSE)!;
      const history = { label: "arrangement", gesture } as const;
      return submitClipUpdate(projectId, VERSE, version, { startBeat: 8 }, { history });
    };
    // For an edit, the gesture is sealed and the change sent before the press. For a drag, the
    // press comes first, and both the change and the seal follow it.
    if (way === "edit") gesture.seal();
    const early = way === "edit" && overlap();
    const press = undoLastChange();
    await (early || overlap());
    gesture.seal();
    await press;
    // The press was meant for the change that was refused, so it ends with it. Going on to "two"
    // would take back something that the user didn't ask for.
    expect([name(), stacks()]).toEqual(["two", [2, 1]]);

    await undoLastChange();
    expect([name(), stacks()]).toEqual(["one", [1, 2]]);
  });

  it("each take back a step of their own when one of those that they were pressed for is refused", async () => {
    for (const each of ["one", "two", "three"]) await rename(each);
    const overlap = () => edit({ startBeat: 8 });
    // The first undo is used up by the refused move, the second takes "three" back.
    await Promise.all([overlap(), undoLastChange(), undoLastChange()]);
    expect([name(), stacks()]).toEqual(["two", [2, 1]]);
    // Now the first undo takes "four" and the second belongs to the refused move, so the name is
    // "two" again. The redo stack holds "four", since that rename cleared "three".
    await Promise.all([overlap(), rename("four"), undoLastChange(), undoLastChange()]);
    expect([name(), stacks()]).toEqual(["two", [2, 1]]);
  });

  it("wait for what is still being saved only when it is its turn", async () => {
    const start = () => getAppView().entities.clips.get(VERSE)?.startBeat;
    await rename("one");
    // Holds a place in the history for a change that isn't there yet. The move below is made later
    // and so lies above it.
    const place = reserveHistoryPlace("arrangement");
    await edit({ startBeat: 20 });
    const presses = [undoLastChange(), undoLastChange()];
    await presses[0];
    // The first undo takes the move at once, without waiting for the reserved place beneath it.
    // Undo stays on offer for what is still to come.
    expect([name(), start(), getHistoryAvailability().canUndo]).toEqual(["one", 0, true]);
    const { version } = getAppView().entities.clips.get(CHORUS)!;
    const history = { label: "arrangement", gesture: place.gesture } as const;
    // Fills the reserved place through its gesture. The second undo, which has been waiting for
    // it, takes this rename back and leaves "one" alone.
    await submitClipUpdate(projectId, CHORUS, version, { name: "take" }, { history });
    place.release();
    await presses[1];
    expect([name(), name(CHORUS), stacks()]).toEqual(["one", "Clip 12", [1, 2]]);

    notices = [];
    // Whoever edits something else meanwhile isn't kept waiting.
    const later = reserveHistoryPlace("arrangement");
    // Waits for the new place until the rename overtakes it. It then gives up with a notice, and
    // the next undo takes that rename.
    const overtaken = undoLastChange();
    await rename("two");
    await overtaken;
    await undoLastChange();
    expect(name()).toBe("one");
    // Released with nothing in it, so the next undo passes over the place and reaches the rename
    // to "one".
    later.release();
    await undoLastChange();
    const overtakenNotice = { type: "info", message: expect.stringContaining("You went on editing") };
    expect([name(), notices]).toEqual(["Clip 11", [overtakenNotice]]);
  });

  it("say that they wait for what is still being saved", async () => {
    await rename("one");
    const place = reserveHistoryPlace("arrangement");
    // Only these timers are faked. Promises keep running by themselves, which the waiting press
    // needs to get as far as its timer.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const press = undoLastChange();
    await vi.advanceTimersByTimeAsync(5000);
    // Real timers are back before the place is released, so the press ends under normal
    // conditions.
    vi.useRealTimers();
    expect(notices).toEqual([{ type: "info", message: expect.stringContaining("still being saved") }]);
    place.release();
    await press;
    // The place was released empty, so the press that waited for it ends without taking the rename
    // back.
    expect([name(), notices.length]).toEqual(["one", 1]);
  });

  it("bring nothing back that was undone before, when the undo just before has come to nothing", async () => {
    for (const each of ["one", "two", "three"]) await rename(each);
    await undoLastChange();
    // The undo belongs to the refused move and does nothing. The redo is paired with that undo, so
    // it must not bring back "three", which an earlier undo took.
    await Promise.all([edit({ startBeat: 8 }), undoLastChange(), redoLastChange()]);
    expect([name(), stacks()]).toEqual(["two", [2, 1]]);
    // Turns the latest step into one that can't be taken back any more.
    Object.assign(currentHistory()!.undo.at(-1)!.steps[0]!, { status: "lost", basis: null });
    await Promise.all([undoLastChange(), redoLastChange()]);
    // The lost step leaves the undo stack without going to the other one. The redo that follows is
    // spent on it, so "three" is still waiting to be redone: [1, 1].
    expect([name(), stacks()]).toEqual(["two", [1, 1]]);
  });

  it("send the same request again until its end is known", async () => {
    await rename("one");
    const keys: unknown[] = [];
    let isBroken = true;
    page.intercept(async (channel, args, send) => {
      if (channel !== RESTORE) return send();
      keys.push((args[0] as { clientOpId: string }).clientOpId);
      // The store carries the undo out before the answer is lost, so the page can't tell whether
      // it was saved and leaves the step where it was.
      const reply = await send();
      if (isBroken) throw new Error("The answer was lost");
      return reply;
    });
    await undoLastChange();
    expect([stacks(), notices]).toEqual([
      [1, 0],
      [{ type: "error", message: "Could not confirm the undo was saved. Try Undo again." }],
    ]);
    isBroken = false;
    await undoLastChange();
    // The second press repeats the first request under the same id, so it still counts as one
    // undo, not two.
    expect(new Set(keys).size).toBe(1);
    expect([name(), stacks()]).toEqual(["Clip 11", [0, 1]]);
  });

  it("say why the store has refused them, and can be done when it takes them again", async () => {
    await rename("one");
    const full = "Your disk is full.";
    // Rejects without sending, so nothing is written. The user gets the text of this error, unlike
    // above, where the page could only say that the end is unknown.
    page.intercept((channel, _, send) => (channel === RESTORE ? Promise.reject(new Error(full)) : send()));
    await undoLastChange();
    expect([name(), stacks(), notices]).toEqual(["one", [1, 0], [{ type: "error", message: full }]]);
    // The refused meter leaves no step behind: the undo below takes back the rename and ends at
    // [0, 1].
    expect(await changeProjectMeter("3/4")).toMatchObject({ status: "rejected", error: { message: full } });
    page.intercept(null);
    await undoLastChange();
    expect([name(), stacks()]).toEqual(["Clip 11", [0, 1]]);
  });

  it("look up a change that may not have been saved", async () => {
    await rename("one");
    const lose = (isWritten: boolean) =>
      page.intercept(async (channel, _, send) => {
        // Undo requests pass, as their channel has "resolved" in its name. The edits, and the
        // questions about them, are what breaks.
        if (channel.includes("resolved")) return send();
        if (isWritten) await send();
        throw new Error("The bridge broke");
      });
    // The rename breaks off before it is sent, so the store has no trace of it.
    lose(false);
    await rename("never saved");
    // From here on requests arrive but their answers are lost. The press asks what became of the
    // rename, learns nothing, and has to stop.
    lose(true);
    await undoLastChange();
    expect(notices).toEqual([
      { type: "error", message: "Could not confirm an earlier change was saved. Try Undo again." },
    ]);
    page.intercept(null);
    // It never was: the press takes back the one before.
    await undoLastChange();
    expect([name(), stacks()]).toEqual(["Clip 11", [0, 2]]);
  });

  it("tell that a clip came back shorter, since another is in a part of its place", async () => {
    const history = { label: "arrangement" } as const;
    await submitProjectOps(projectId, [{ type: "clip.delete", clipId: VERSE }], {}, { history });
    await submitClipUpdate(projectId, CHORUS, entityVersion(1), { startBeat: 2 });
    await undoLastChange();
    // Clip 12 has moved to beat 2, so of the place from beat 0 only 2 beats are free for the clip
    // that comes back.
    expect(getAppView().entities.clips.get(VERSE)?.lengthBeats).toBe(2);
    expect(notices).toEqual([
      { type: "info", message: "Undo didn't put every clip back as it was: others are in the way." },
    ]);
  });

  it("bring a recording back that a faster tempo had laid another one over", async () => {
    await openTakes([recording(11, 10, 0), recording(12, 2, 20)]);
    const history = { label: "arrangement" } as const;
    // At 180 beats per minute a second holds 3 beats. The first recording grows from 20 to 30
    // beats and the second from 4 to 6, so the first now lies over the start of the second at beat
    // 20.
    await submitProjectOps(projectId, [{ type: "project.update", updates: { tempo: 180 } }], {}, { history });
    await submitProjectOps(projectId, [{ type: "clip.delete", clipId: CHORUS }], {}, { history });
    const places = () => {
      const { entities } = getAppView();
      return [VERSE, CHORUS].map((id) => entities.clips.get(id)?.lengthBeats);
    };
    // Here the overlap must not shorten the clip or move it elsewhere: it returns with its full 6
    // beats.
    await undoLastChange();
    expect([places(), stacks()]).toEqual([
      [30, 6],
      [1, 1],
    ]);
    await redoLastChange();
    expect([places(), stacks()]).toEqual([
      [30, undefined],
      [2, 0],
    ]);
    // Takes back the deletion and then the tempo, which returns the lengths to 20 and 4 beats
    // without a notice.
    for (const _ of [1, 2]) await undoLastChange();
    expect([places(), stacks(), notices]).toEqual([[20, 4], [0, 2], []]);
  });

  it("tell that recordings part which others have laid end to end in the tempo that is taken back", async () => {
    await openTakes([recording(11, 10, 0), recording(12, 2, 40)]);
    const history = { label: "project" } as const;
    await submitProjectOps(projectId, [{ type: "project.update", updates: { tempo: 180 } }], {}, { history });
    const { version } = getAppView().entities.clips.get(CHORUS)!;
    // At 180 the first recording ends at beat 30, and the other is laid right there. Back at 120
    // it ends at beat 20, which leaves a gap of 10 beats.
    await submitClipUpdate(projectId, CHORUS, version, { startBeat: 30 });
    await undoLastChange();
    const message =
      "Recordings keep their own speed. At 120 BPM, they may overlap, drift apart or no longer fit the beat.";
    expect(notices).toEqual([{ type: "info", message }]);
  });

  it("say that a clip is on a new track, where others have taken its place, and that others' work stays", async () => {
    const setVolume = (volume: number) =>
      ({ type: "track.update", trackId: testId(1), updates: { volume } }) satisfies ProjectOperation;
    const history = { label: "arrangement" } as const;
    // The deletion and the volume make one step, so a single undo meets both conflicts made below
    // and has to tell of each.
    await submitProjectOps(projectId, [{ type: "clip.delete", clipId: VERSE }, setVolume(0.5)], {}, { history });
    const theirs = { id: testId(99), trackId: testId(1), startBeat: 0, lengthBeats: 4 };
    await submitProjectOps(projectId, [{ type: "clip.create", clip: theirs }, setVolume(0.7)], {});
    await undoLastChange();
    const { clips, tracks } = getAppView().entities;
    // Beat 0 of the old track is taken, so the clip comes back on a track of its own. The volume
    // stays at 0.7, which the second notice is about.
    expect(tracks.get(clips.get(VERSE)!.trackId)?.name).toBe("Track 1 2");
    expect(notices).toEqual([
      { type: "info", message: "Undone on a new track: other clips are in the old place." },
      { type: "info", message: "Undo kept the parts that were edited again since." },
    ]);
    await redoLastChange();
    expect([getAppView().entities.clips.has(VERSE), stacks()]).toEqual([false, [1, 0]]);
  });

  it("say why the store refuses, in words for people", async () => {
    const directions: HistoryDirection[] = ["undo", "redo"];
    for (const direction of directions) {
      await rename(direction);
      // A redo needs something undone first. This happens before the interceptor is set, so that
      // only the redo is refused.
      if (direction === "redo") await undoLastChange();
      page.intercept(async (channel, _, send) => {
        const reply = (await send()) as { data: object };
        // Keeps the rest of the store's reply but turns it into a refusal whose reason ends with a
        // clip id.
        return channel === RESTORE
          ? { ok: true, data: { ...reply.data, applied: null, rejected: `No ${direction}: ${VERSE}` } }
          : reply;
      });
      await (direction === "undo" ? undoLastChange() : redoLastChange());
      page.intercept(null);
    }
    // The id after the colon is cut off, so the user reads "No undo" and not a string of
    // characters.
    expect(notices.map(({ message }) => message)).toEqual(["No undo", "No redo"]);
  });
});
