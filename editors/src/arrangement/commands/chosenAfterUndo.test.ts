/*
 * Checks what is chosen in the arrangement after edits, undo and redo, against a studio page
 * opened for tests. Random but repeatable stories mix choosing, editing, undoing and redoing, and
 * keep their own two stacks of expected results beside the real history. Single tests then cover
 * timing: an undo before the edit is stored, a click during an undo, a refusal by the store.
 * Nearly everything is compared through `readMeant`, which turns the selection into a short
 * string. The stores are shared by the tests, so each one opens its own project and chooses
 * something before it acts.
 */
import type { CommandContext } from "@corvane/agent";
import { createSeededRandom } from "@corvane/midi-shared";
import { chosenClipIdOf, getAppView, type ShellState, selectionStore, shellStore } from "@corvane/page/appState";
import { trackFocusSource } from "@corvane/page/keyboard";
import { closeProjectProjection, currentHistory } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import {
  applyClipUpdate,
  createMidiClip,
  createMidiTrack,
  deleteTrack,
  importTracksAndClips,
  redoLastChange,
  setTrackColor,
  splitClip,
  undoLastChange,
  writeClipScript,
} from "@corvane/page/project/edit";
import {
  clickSelectTrack,
  getProjectView,
  getSelectedTrackIds,
  type NoteAddress,
  selectTrack,
} from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import type { ClipRecord } from "@corvane/project-ops";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { installNoteEditHistoryRefocus } from "../../pianoRoll/commands/refocusAfterHistory.ts";
import { editingSlice, editingStore } from "../../pianoRoll/model/selection/editingSlice.ts";
import { readChosenClipId } from "../clips/chosenClip.ts";
import { chooseClip } from "../clips/clipContextMenu.ts";
import { clearClipGroup, clipsPickedWith, toggleInClipGroup } from "../clips/clipGroup.ts";
import { deleteClips } from "../clips/clipGroupEdits.ts";
import { takeKeys } from "../takeKeys.ts";
import { arrangementEditCommands } from "./useArrangementEditCommands.ts";

/** The user has clicked, and doesn't go by Tab. */
function usePointer(): void {
  const window = new EventTarget();
  vi.stubGlobal("window", window);
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  trackFocusSource(new AbortController().signal);
  window.dispatchEvent(new Event("pointerdown"));
  vi.unstubAllGlobals();
}

let page: StudioPage;
beforeAll(async () => {
  usePointer();
  page = await openStudioPage();
  composeStoreSlices(editingSlice).bind();
  const uninstall = installNoteEditHistoryRefocus();
  // Vitest runs a function returned from `beforeAll` after the last test. The refocus hook is
  // removed before the page it works on is closed.
  return () => {
    uninstall();
    return page.close();
  };
});

afterEach(() => closeProjectProjection(getAppView().projectId, { wasActive: true }));

/**
 * The edit commands with fixed answers in place of a mounted view: no drag to cancel, a grid of 4
 * beats, no track reached by Tab, and nothing to scroll.
 */
const commands = arrangementEditCommands({
  cancelClipDrag: () => false,
  readGridBeats: () => 4,
  readTabbedTrackId: () => null,
  reveal: () => {},
  revealClips: () => {},
  goTo: () => {},
});
/**
 * Resolves to undefined whatever the command returns, so a story notes text for a pressed edit
 * only if it has thrown.
 */
const press = async (id: keyof typeof commands) => void (await commands[id]({} as CommandContext));

/** What Ctrl+D, Delete and the arrow keys would act on now. The track that the editors show comes first, or the open clip. */
function readMeant({ areTracksMeant }: Pick<ShellState, "areTracksMeant"> = shellStore.getState()): string {
  if (shellStore.getState().workspaceFocusTarget === "piano-roll")
    return `notes of ${selectionStore.getState().activeClipId}`;
  const { trackId } = selectionStore.getState();
  // Puts the leading id first and sorts the rest, so the order of picking doesn't matter but a
  // change of the leading one does: "b" with ["c", "b", "a"] gives "b a c".
  const withOthers = (first: string, ids: readonly string[]) =>
    [first, ...ids.filter((id) => id !== first).toSorted()].join(" ");
  if (areTracksMeant) return `tracks ${withOthers(trackId, getSelectedTrackIds())}`;
  const clip = getProjectView().clips.get(chosenClipIdOf(selectionStore.getState()) ?? "");
  if (!clip) return `nothing on ${trackId}`;
  const picked = clipsPickedWith(clip, clip.id).map(({ id }) => id);
  return `clips ${withOthers(clip.id, picked)}`;
}

/** What an undo has to bring back in any case. */
function readSong(): unknown {
  const { trackOrder, clips } = getProjectView();
  const places = [...clips.values()].map(({ id, trackId, startBeat, lengthBeats, contentOffsetBeats, ravoscript }) =>
    [id, trackId, startBeat, lengthBeats, contentOffsetBeats, ravoscript].join(),
  );
  return [trackOrder, places.sort()];
}

/**
 * One entry of the expected history: `before` and `after` are strings from `readMeant`, and
 * `songs` are the matching results of `readSong`. `newTrackIds` holds the tracks that exist after
 * the edit and didn't before.
 */
interface Edit {
  readonly name: string;
  readonly before: string;
  readonly after: string;
  readonly songs: readonly [before: unknown, after: unknown];
  readonly newTrackIds: readonly string[];
}

/**
 * Builds the moves of a story around one seeded generator. Every draw advances it, so adding,
 * removing or reordering draws or entries changes what the existing seeds play.
 */
function startStory(seed: number) {
  const random = createSeededRandom(seed);
  // Gives a whole number from 0 to `count` - 1.
  const below = (count: number) => Math.floor(random() * count);
  const oneOf = <Item>(items: readonly Item[]): Item | undefined => items[below(items.length)];
  const clips = () => [...getProjectView().clips.values()];
  // The three wrappers look up their clip or track when the move runs, not when it is built. If
  // there is none they do nothing, which a story sees as an edit that left the history as it was.
  const onClip = (edit: (clip: ClipRecord) => Promise<unknown>) => async () => {
    const clip = clips().find(({ id }) => id === readChosenClipId());
    if (clip) await edit(clip);
  };
  const onAnyClip = (edit: (clip: ClipRecord) => unknown) => async () => {
    const clip = oneOf(clips());
    if (clip) await edit(clip);
  };
  const onAnyTrack = (edit: (trackId: string) => unknown) => async () => {
    const trackId = oneOf(getProjectView().trackOrder);
    if (trackId) await edit(trackId);
  };
  const click = (clip: ClipRecord) => {
    takeKeys("arrangement");
    clearClipGroup();
    chooseClip(clip.id);
  };
  const choices = {
    clip: onAnyClip(click),
    "several clips": async () => {
      await choices.clip();
      // The draws are independent, so the same clip can come up twice, or the one just clicked can
      // be toggled.
      for (let count = 0; count < 2; count += 1) await onAnyClip(({ id }) => toggleInClipGroup(id))();
    },
    track: onAnyTrack((trackId) => clickSelectTrack(trackId)),
    "several tracks": async () => {
      await choices.track();
      await onAnyTrack((trackId) => clickSelectTrack(trackId, { toggleKey: true }))();
    },
    // With a click that mutes a track there, for example.
    "track list": async () => takeKeys("tracks"),
    nothing: async () => {
      takeKeys("arrangement");
      await press("edit.deselect");
    },
    // With a click into the piano roll.
    notes: async () => {
      const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
      setWorkspaceFocusTarget("piano-roll");
      setSelectedContextArea("piano-roll");
    },
    cursor: () => press(oneOf(["notes.move-left", "notes.move-right", "notes.move-up", "notes.move-down"] as const)!),
  };
  const content = { kind: "midi", name: "Import", ravoscript: "N: C4 @1:1 → 1" } as never;
  const edits = {
    duplicate: () => press("edit.duplicate"),
    "copy and paste": async () => {
      await press("edit.copy");
      await press("edit.paste");
    },
    cut: () => press("edit.cut"),
    paste: () => press("edit.paste"),
    insert: () => press("edit.insert"),
    delete: () => press("edit.delete"),
    "delete from menu": onAnyClip(({ id }) => deleteClips(id)),
    split: onClip(({ id, startBeat, lengthBeats }) => splitClip(id, startBeat + Math.floor(lengthBeats / 2))),
    move: onClip(({ id }) => {
      const trackId = oneOf(getProjectView().trackOrder)!;
      // Lands on a multiple of 4 from 0 to 60, often on other clips, hence `overwrite`.
      return applyClipUpdate(id, { trackId, startBeat: 4 * below(16) }, { overwrite: true });
    }),
    "move another": onAnyClip(({ id }) => applyClipUpdate(id, { startBeat: 4 * below(16) }, { overwrite: true })),
    trim: onClip(({ id }) => applyClipUpdate(id, { lengthBeats: 1 + below(4) }, { overwrite: true })),
    notes: onClip(({ id }) => writeClipScript(id, `N: C${1 + below(6)} @1:1 → 1`)),
    colour: onAnyTrack((trackId) => {
      const { colorIndex = 0 } = getProjectView().tracks.get(trackId)!;
      // Takes the next colour and wraps from 7 to 0, so the edit really changes something.
      return setTrackColor(trackId, (colorIndex + 1) % 8);
    }),
    "new track": () => createMidiTrack(),
    "delete track": onAnyTrack((trackId) => {
      takeKeys("tracks");
      return deleteTrack(trackId);
    }),
    import: onAnyTrack((trackId) => {
      // Half of the imports bring a track of their own, tied to the clip by the key "a"; the
      // others put the clip on a track that is there.
      const track = below(2) === 0 ? ({ kind: "new", key: "a" } as const) : ({ kind: "existing", trackId } as const);
      const newTracks = track.kind === "new" ? [{ key: "a", trackKind: "midi", name: "New" } as const] : [];
      return importTracksAndClips(() => ({ newTracks, clips: [{ track, startBeat: 4 * below(20), content }] }));
    }),
  };
  return { below, oneOf, choices, edits };
}

/**
 * Stands in for the store's answer to a request. It never calls `send`, so the request doesn't get
 * through.
 */
const refuse = async () => ({ ok: false, error: { code: "INVALID_REQUEST", message: "The disk is full", issues: [] } });

const SEEDS = Array.from({ length: 10 }, (_, index) => index + 1);

// Plays 100 steps for each seed and checks after undos, redos and edits that changed nothing.
// Plain choices aren't checked, only written down.
test.each(SEEDS)(
  "an undo leaves chosen what was chosen before the edit, and a redo what was after it: story %i",
  async (seed) => {
    const clips = [testClip(11, 1), testClip(12, 1, { startBeat: 8 }), testClip(13, 2), testClip(14, 3)];
    await openProject(
      testProject(
        testId(940_000 + seed),
        [1, 2, 3, 4].map((number) => testTrack(number, { trackKind: "midi", colorIndex: 0, orderIndex: number - 1 })),
        clips,
      ),
    );
    selectTrack(testId(1));
    takeKeys("arrangement");
    clearClipGroup();
    const { below, oneOf, choices, edits } = startStory(seed);
    // Mirrors the real history: edits go onto `done`, an undo moves them to `undone`, and a redo
    // moves them back.
    const [done, undone]: [Edit[], Edit[]] = [[], []];
    const story: string[] = [];
    // A failure prints the last eight moves, as the seed alone doesn't show how the state came
    // about.
    const expectMeant = (expected: string) => expect(readMeant(), story.slice(-8).join("\n")).toBe(expected);

    for (let step = 0; step < 100; step += 1) {
      const start = readMeant();
      // Read before the step changes anything, because the check after an undo needs the track the
      // user was on.
      const { trackId } = selectionStore.getState();
      // Of ten values, 0 to 2 choose something, 3 to 5 edit, 6 to 8 undo, and 9 redoes.
      const what = below(10);
      if (what < 3) {
        const name = oneOf(Object.keys(choices) as (keyof typeof choices)[])!;
        await choices[name]();
        story.push(`choose ${name}: ${readMeant()}`);
      } else if (what < 6) {
        const name = oneOf(Object.keys(edits) as (keyof typeof edits)[])!;
        // The edit itself also takes the keys to the track list. Doing it here first makes
        // `before` describe the state from which the track is really deleted.
        if (name === "delete track") takeKeys("tracks");
        // It takes a click in the arrangement, or its keys.
        else if (name !== "notes" && readMeant().startsWith("notes")) takeKeys("arrangement");
        const before = readMeant();
        const clipBefore = readMeant({ areTracksMeant: false });
        const song = readSong();
        const [count, trackIds] = [currentHistory()!.undo.length, getProjectView().trackOrder];
        // Some are refused, such as a clip where another one lies.
        if (below(5) === 0) page.intercept(refuse);
        // A rejection becomes text for the story, so a refused edit doesn't end the test.
        const failure = await edits[name]().catch(String);
        page.intercept(null);
        story.push(`${name}: ${before} => ${readMeant()} ${failure ?? ""}`);
        // No new entry means the edit was refused or had nothing to act on. It must leave the
        // choice alone, and `undone` is kept because the redo is still possible.
        if (currentHistory()!.undo.length === count) {
          expectMeant(before);
          continue;
        }
        const newTrackIds = getProjectView().trackOrder.filter((id) => !trackIds.includes(id));
        // A new track is what is meant once it has come back.
        const after = name === "new track" ? `tracks ${newTrackIds}` : readMeant();
        // Whoever only went to the track list for a new track goes on with his clip.
        const isClipMeant = newTrackIds.length > 0 && clipBefore.startsWith("clips");
        // When an edit has made a track and a clip was chosen beneath the track list, the undo is
        // expected to lead to that clip, not to the tracks that were meant just before.
        done.push({ name, before: isClipMeant ? clipBefore : before, after, newTrackIds, songs: [song, readSong()] });
        // A new edit ends what could be redone.
        undone.length = 0;
      } else {
        const isUndo = what < 9;
        const [from, to] = isUndo ? [done, undone] : [undone, done];
        // A held key takes several, as long as nobody could stay on another track in between.
        const count = from.slice(-3).every(({ newTrackIds }) => newTrackIds.length === 0) ? 1 + below(3) : 1;
        // The latest edit comes first, as the history takes them. From A, B, C with a count of 2
        // this gives C, B; pushed in that order, B ends on top of the other stack and is the first
        // to be redone.
        const taken = from.splice(-count).reverse();
        // The last one taken that isn't a colour decides what is chosen. With C, then a colour
        // change B, that is C. On an empty stack there is no edit at all, and the step is skipped.
        const edit = taken.findLast(({ name }) => name !== "colour") ?? taken.at(-1);
        if (!edit) continue;
        to.push(...taken);
        // All calls start before the first has finished, as with a held key.
        await Promise.all(taken.map(() => (isUndo ? undoLastChange() : redoLastChange())));
        story.push(`${isUndo ? "undo" : "redo"} ${taken.map(({ name }) => name)}: ${start} => ${readMeant()}`);
        // The last one taken gives the song to compare: its state before the edit for an undo,
        // after it for a redo.
        expect(readSong(), story.slice(-8).join("\n")).toEqual(taken.at(-1)!.songs[isUndo ? 0 : 1]);
        const { newTrackIds, before, after } = edit;
        const { clips, tracks } = getProjectView();
        // `start` also contains words such as "clips" and "on". Comparing the length with that of
        // a real id keeps them from being taken for deleted ones.
        const isGone = (id: string) => id.length === trackId.length && !clips.has(id) && !tracks.has(id);
        // Whoever has gone on elsewhere than on the new track stays there.
        const isElsewhere = isUndo && newTrackIds.length > 0 && !newTrackIds.includes(trackId);
        // Drops the ids that the undo has removed: "tracks a b" becomes "tracks a" when b is gone.
        const stillThere = start.split(" ").filter((word) => !isGone(word));
        // Nobody chooses anything else with a track's colour.
        const isChosen = taken.some(({ name }) => name !== "colour");
        // Colours alone leave the choice as it was; somebody elsewhere keeps what still exists of
        // theirs; otherwise the entry's own `before` or `after` applies.
        expectMeant(!isChosen ? start : isElsewhere ? stillThere.join(" ") : isUndo ? before : after);
      }
    }
  },
);

test("an undo that is pressed before the edit is stored leads back as well, and leaves what is chosen while it is under way", async () => {
  const clips = [testClip(11, 1), testClip(12, 2, { startBeat: 8 }), testClip(13, 3)];
  await openProject(testProject(testId(950_000), [testTrack(1), testTrack(2), testTrack(3)], clips));
  const { choices, edits } = startStory(1);
  // Gives `paste` something to insert from the first round on.
  selectionStore.getState().copyClipToArrangementClipboard(testId(13));
  const chooseClips = () => {
    takeKeys("arrangement");
    clearClipGroup();
    chooseClip(testId(11));
    toggleInClipGroup(testId(12));
  };
  const chooseTracks = () => {
    clickSelectTrack(testId(1));
    clickSelectTrack(testId(2), { toggleKey: true });
  };
  for (const choose of [chooseClips, chooseTracks, choices.nothing]) {
    for (const name of ["duplicate", "paste", "cut", "split", "move", "new track", "import"] as const) {
      await choose();
      const before = readMeant();
      const count = currentHistory()!.undo.length;
      const edit = edits[name]().catch(String);
      // The edit hasn't been awaited yet, so this undo can overtake its storing. Where no entry
      // has appeared, as for a split without a chosen clip, there is nothing to take back and the
      // choice must simply be unchanged.
      if (currentHistory()!.undo.length > count) await undoLastChange();
      await edit;
      expect(readMeant(), name).toBe(before);
    }
  }

  chooseClips();
  await press("edit.delete");
  // Lets the undo reach the store, then chooses another clip before the answer is handed back.
  // That later choice has to survive, though both deleted clips return.
  page.intercept(async (_channel, _args, send) => {
    const answer = await send();
    chooseClip(testId(13));
    return answer;
  });
  await undoLastChange();
  page.intercept(null);
  expect(getProjectView().clips.size).toBe(3);
  expect(readMeant()).toBe(`clips ${testId(13)}`);
});

test("the key after an undo or redo needn't wait for the store: it is for what is chosen afterwards", async () => {
  await openProject(
    testProject(testId(950_004), [testTrack(1)], [testClip(11, 1), testClip(12, 1, { startBeat: 16 })]),
  );
  takeKeys("arrangement");
  for (const name of ["edit.duplicate", "edit.delete"] as const) {
    chooseClip(testId(11));
    const before = readMeant();
    await press(name);
    const after = readMeant();
    const early: string[] = [];
    // Notes what is meant at the moment each request goes out. One entry for the undo and one for
    // the redo show that the choice has changed before the store answers.
    page.intercept((_channel, _args, send) => {
      early.push(readMeant());
      return send();
    });
    await undoLastChange();
    await redoLastChange();
    page.intercept(null);
    expect(early, name).toEqual([before, after]);
    await undoLastChange();
  }
});

test.each([
  ["as it was made", 950_005],
  ["after a click on it", 950_006],
])(
  "what was copied %s and undone goes to another track in the same time, and not to the clip that is chosen again",
  async (how, projectNumber) => {
    const clips = [testClip(11, 1, { startBeat: 40 })];
    await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2), testTrack(3)], clips));
    takeKeys("arrangement");
    chooseClip(testId(11));
    await createMidiClip(testId(2), { startBeat: 12 });
    // Beat 13 lies after the new clip's start at 12. Pasting at 12 in both cases shows that the
    // clip's start counts, not the cursor, nor beat 40 of the clip chosen again.
    if (how !== "as it was made") selectionStore.getState().setArrangementCursor({ trackId: testId(2), beat: 13 });
    await press("edit.copy");
    await undoLastChange();
    expect(readMeant()).toBe(`clips ${testId(11)}`);
    clickSelectTrack(testId(3));
    await press("edit.paste");
    const pasted = [...getProjectView().clips.values()].find(({ trackId }) => trackId === testId(3));
    expect(pasted?.startBeat).toBe(12);
  },
);

test("an undo of a drag chooses the clip that was dragged, and not the one that had been chosen before it", async () => {
  const clips = [testClip(11, 1), testClip(12, 2, { startBeat: 8 }), testClip(13, 3)];
  await openProject(testProject(testId(950_001), [testTrack(1), testTrack(2), testTrack(3)], clips));
  takeKeys("arrangement");
  chooseClip(testId(11));
  // Not awaited until the clip has been chosen, so the choice falls into the time in which the
  // move is being stored.
  const dragged = applyClipUpdate(testId(12), { startBeat: 12 }, { overwrite: true });
  chooseClip(testId(12));
  await dragged;
  chooseClip(testId(13));
  await undoLastChange();
  expect([getProjectView().clips.get(testId(12))?.startBeat, readMeant()]).toEqual([8, `clips ${testId(12)}`]);
});

test("an undo in the arrangement doesn't take the keys from somebody who has selected notes: Delete would take their clip", async () => {
  await openProject(testProject(testId(950_002), [testTrack(1)], [testClip(11, 1)]));
  const { choices } = startStory(1);
  const keysAfterUndo = async (addresses: readonly NoteAddress[]) => {
    takeKeys("arrangement");
    chooseClip(testId(11));
    await applyClipUpdate(testId(11), { startBeat: getProjectView().clips.get(testId(11))!.startBeat + 4 });
    await choices.notes();
    // Only whether any note is selected matters here, so an empty object serves as an address.
    // Without one the undo gives the keys back to the clip; with one they stay with the notes.
    editingStore.setState({ noteSelection: { addresses, anchor: null } });
    await undoLastChange();
    return readMeant();
  };
  expect(await keysAfterUndo([])).toBe(`clips ${testId(11)}`);
  expect(await keysAfterUndo([{} as NoteAddress])).toBe(`notes of ${testId(11)}`);
});

test("an undo that the store refuses leaves chosen what is chosen", async () => {
  await openProject(
    testProject(testId(950_003), [testTrack(1)], [testClip(11, 1), testClip(12, 1, { startBeat: 16 })]),
  );
  takeKeys("arrangement");
  chooseClip(testId(11));
  await press("edit.duplicate");
  const copy = readMeant();
  page.intercept(refuse);
  await undoLastChange();
  page.intercept(null);
  expect(readMeant()).toBe(copy);

  // The second round deletes the copy and moves on to another clip, so a refused undo must not
  // bring back the earlier choice either.
  await press("edit.delete");
  chooseClip(testId(12));
  page.intercept(refuse);
  await undoLastChange();
  page.intercept(null);
  expect(readMeant()).toBe(`clips ${testId(12)}`);
});
