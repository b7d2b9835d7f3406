import { PIANO_ROLL_LAYOUT_DEFAULTS } from "@corvane/api-contracts";
import { AgentApiService, createAgentApiService } from "@corvane/page/api";
import { compositionStore } from "@corvane/page/appState";
import { createLocalProject } from "@corvane/page/project/core";
import { openStudioPage, type StudioPage } from "@corvane/page/project/core/testing";
import { sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { buildRowLayout } from "../geometry/rowLayout.ts";
import { pianoRollLayoutLifecycle, pianoRollLayoutSlice, pianoRollLayoutStore } from "./pianoRollLayoutSlice.ts";
import {
  persistArrangementLayout,
  readStoredArrangementLayout,
  readStoredProjectLayout,
} from "./storedProjectLayout.ts";
import {
  initialViewportForNotes,
  notesToOpenAt,
  openingViewport,
  scrollFromViewport,
  scrollToShow,
  type ViewportContext,
  viewportFromScroll,
} from "./viewport.ts";
import { createViewportKeeper } from "./viewportKeeper.ts";

let page: StudioPage;
let stored: Map<string, string>;
let projectId: string;
let projectNumber = 0;
const send = vi.spyOn(AgentApiService.prototype, "updateProjectLayout").mockResolvedValue();

beforeAll(async () => {
  page = await openStudioPage();
  composeStoreSlices(pianoRollLayoutSlice, transportSlice).bind();
  createAgentApiService("http://service.test", () => null);
});
afterAll(() => page.close());
beforeEach(() => {
  projectNumber += 1;
  projectId = `project-${projectNumber}`;
  sessionStore.setState({ projectId });
  stored = new Map();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  send.mockClear();
});
afterEach(() => vi.useRealTimers());

const layout = () => pianoRollLayoutStore.getState();
const held = () => layout().pianoRollLayoutByProject.get(projectId);
const written = () => JSON.parse(stored.get(`ravo.projectLayout:${projectId}`) ?? "null");
const viewport = { scrollXBeats: 8, centerPitch: 60 };

test("what an older studio stored is taken over with the first change, and left where it is", () => {
  stored.set(`ravo.pianoRollLayout:${projectId}`, JSON.stringify({ pianoRollFoldEnabled: true, pianoRollNoteZoom: 2 }));
  stored.set(`ravo.arrangementLayout:${projectId}`, JSON.stringify({ arrangementZoomBars: 32 }));
  pianoRollLayoutLifecycle.open(projectId);
  expect(held()).toMatchObject({ pianoRollFoldEnabled: true, viewportsAuthoritative: false });
  expect(compositionStore.getState().activeCompositionSettings.noteZoom).toBe(2);
  expect(readStoredArrangementLayout(projectId)?.arrangementZoomBars).toBe(32);
  layout().setPianoRollLayoutGhostNotesEnabled(projectId, true);
  expect(written()).toMatchObject({
    version: 1,
    arrangementZoomBars: 32,
    pianoRollFoldEnabled: true,
    pianoRollGhostNotesEnabled: true,
  });
  expect(stored.size).toBe(3);
  stored.set(`ravo.projectLayout:${projectId}`, "{");
  expect(readStoredProjectLayout(projectId)).toMatchObject({ pianoRollNoteZoom: 2 });
});

test("nothing is stored before the project's own layout is there, and then nothing of it is lost", () => {
  layout().setPianoRollLayoutVelocityLaneHeight(projectId, 120);
  layout().setPianoRollLayoutVelocityLaneHeight(projectId, 0);
  layout().setPianoRollLayoutViewport(projectId, { kind: "clip", id: "a" }, viewport);
  expect(written()).toBeNull();

  const { loaded } = pianoRollLayoutLifecycle.open(projectId);
  loaded({ pianoRollVelocityLaneHeight: 200, pianoRollFoldEnabled: true, pianoRollViewportByClip: { b: viewport } });
  expect(written()).toMatchObject({
    pianoRollVelocityLaneHeight: 0,
    pianoRollVelocityLanePreviousHeight: 120,
    pianoRollFoldEnabled: true,
    pianoRollViewportByClip: { a: viewport, b: viewport },
  });
});

test("while viewports may be missing, those that are stored stay", () => {
  layout().hydratePianoRollLayout(projectId, PIANO_ROLL_LAYOUT_DEFAULTS, { viewportsAuthoritative: false });
  layout().setPianoRollLayoutViewport(projectId, { kind: "track", id: "a" }, viewport);
  expect(written()).not.toHaveProperty("pianoRollViewportByTrack");
  pianoRollLayoutLifecycle.open(projectId).localFirst();
  pianoRollLayoutLifecycle.leave(projectId);
  expect(written().pianoRollViewportByTrack).toEqual({ a: viewport });
});

const sent = () =>
  send.mock.calls
    .filter(([id]) => id === projectId)
    .map(([, { layout: fields }]) => [fields?.pianoRollDisplayedBars, fields?.arrangementZoomBars]);

test("while the service is asked, only the newest values wait", async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  send.mockImplementation((id) => (id === projectId ? promise : Promise.resolve()));
  layout().hydratePianoRollLayout(projectId, {});
  for (const displayedBars of [5, 6, 7, 7]) compositionStore.getState().setCompositionSettings({ displayedBars });
  persistArrangementLayout(projectId, { arrangementZoomBars: 9 });
  await vi.waitFor(() => expect(sent()).toHaveLength(1));
  resolve();
  await vi.waitFor(() => expect(sent()).toHaveLength(2));
  expect(sent()).toEqual([
    [5, undefined],
    [7, 9],
  ]);

  // The service doesn't know a project that is on this device only.
  projectId = (await createLocalProject()).catalog.projectId;
  persistArrangementLayout(projectId, { arrangementZoomBars: 9 });
  await new Promise((resume) => setTimeout(resume, 50));
  expect([sent(), written().arrangementZoomBars]).toEqual([[], 9]);
});

const contextOf = (noteZoom = 1): ViewportContext => ({
  visibleHeight: 160,
  displayedLengthBeats: 4,
  timelineLengthBeats: 32,
  rowLayout: buildRowLayout({ viewportHeight: 196, scrollY: 0, noteZoom }),
});
const note = (startBeats: number, pitch: number) => ({ pitch, startBeats, durationBeats: 1, velocity: 100 });

test("a viewport shows the same music at another zoom, down to the lowest row", () => {
  const context = contextOf();
  expect(initialViewportForNotes([note(8, 60), note(11, 70)], context)).toEqual({ scrollXBeats: 8, centerPitch: 65 });
  expect(initialViewportForNotes([], context)).toEqual({ scrollXBeats: 0, centerPitch: 54 });
  expect(openingViewport([note(8, 60), note(11, 70)], context)).toEqual({ scrollXBeats: 8, centerPitch: 65 });
  const long = [note(2.5, 50), note(4, 52), note(30, 90)];
  expect(openingViewport(long, context)).toEqual({ scrollXBeats: 2, centerPitch: 51 });
  const scroll = scrollFromViewport({ scrollXBeats: 99, centerPitch: 60 }, context);
  expect(scroll).toEqual({ scrollX: 28, scrollY: (36 - 5) * 16 });
  expect(viewportFromScroll(scroll, context)).toEqual({ scrollXBeats: 28, centerPitch: 60 });
  expect(scrollFromViewport({ scrollXBeats: 0, centerPitch: 12 }, context).scrollY).toBe(85 * 16 - 160);
});

test("the second half of a split clip opens at its own notes, and at its beginning when it has none", () => {
  const context = contextOf();
  const window = { kind: "midi", startBeat: 100, lengthBeats: 12, contentOffsetBeats: 16 } as const;
  const opened = (notes: readonly ReturnType<typeof note>[]) =>
    openingViewport(notesToOpenAt(notes, window, 4), context);
  const firstHalf = [note(0, 60), note(2, 64)];
  expect(opened([...firstHalf, note(17, 40), note(18, 50)])).toEqual({ scrollXBeats: 16, centerPitch: 45 });
  expect(opened(firstHalf)).toEqual({ scrollXBeats: 16, centerPitch: 62 });
});

test("each clip opens where the user has left it, and a late save stays with its project", () => {
  vi.useFakeTimers();
  layout().hydratePianoRollLayout(projectId, { pianoRollViewportByClip: { a: viewport } });
  const scrollTo = vi.fn();
  const keeper = createViewportKeeper(scrollTo);
  const clip = (id: string) => ({ projectId, kind: "clip", id }) as const;
  keeper.show(clip("a"), null, []);
  keeper.show(clip("a"), contextOf(), []);
  expect(scrollTo).toHaveBeenLastCalledWith({ scrollX: 8, scrollY: (36 - 5) * 16 });
  keeper.show(clip("a"), contextOf(2), []);
  expect(scrollTo).toHaveBeenLastCalledWith({ scrollX: 8, scrollY: (36 - 2.5) * 32 });

  keeper.userScrolled({ scrollX: 12 });
  vi.advanceTimersByTime(299);
  expect(held()?.pianoRollViewportByClip?.a).toEqual(viewport);
  sessionStore.setState({ projectId: "another" });
  vi.advanceTimersByTime(1);
  expect(held()?.pianoRollViewportByClip?.a).toEqual({ ...viewport, scrollXBeats: 12 });
  expect(layout().pianoRollLayoutByProject.has("another")).toBe(false);

  keeper.show(clip("b"), contextOf(), [note(20, 70)]);
  expect(held()?.pianoRollViewportByClip?.b).toMatchObject({ scrollXBeats: 18.5, centerPitch: 70 });

  // Scrolling by hand stops the view from running after the playhead.
  transportStore.setState({ isPlaying: true, followPlayback: true });
  keeper.followed(20);
  keeper.focus([note(0, 60)]);
  expect(held()?.pianoRollViewportByClip?.b).toMatchObject({ scrollXBeats: 20, centerPitch: 60 });
  keeper.userScrolled({ scrollX: 4 });
  expect(transportStore.getState().followPlayback).toBe(false);
});

test("the view moves no further than it takes to show notes, and stays for a clip that is drawn in it", () => {
  const context = contextOf();
  const scroll = { scrollX: 4, scrollY: 400 };
  const show = (...notes: Parameters<typeof scrollToShow>[1]) => scrollToShow(scroll, notes, context);
  // Ten rows are shown, from 71 down to 62.
  expect(show(note(4, 71), note(7, 62))).toEqual(scroll);
  expect(show(note(3, 72))).toEqual({ scrollX: 3, scrollY: 24 * 16 });
  expect(show(note(9, 61))).toEqual({ scrollX: 6, scrollY: 26 * 16 });
  expect(show(note(0, 80), note(9, 20))).toEqual(scroll);
  // None of them would be in view.
  expect(show(note(9, 70), note(14, 70))).toEqual({ scrollX: 9, scrollY: 400 });

  const scrollTo = vi.fn();
  const keeper = createViewportKeeper(scrollTo);
  keeper.show({ projectId, kind: "track", id: "t" }, context, []);
  keeper.userScrolled({ scrollY: 100 });
  scrollTo.mockClear();
  keeper.keepForNewClip();
  keeper.show({ projectId, kind: "clip", id: "new" }, context, []);
  expect(scrollTo).not.toHaveBeenCalled();
  keeper.userScrolled({ scrollY: 100 });
  const giveUpClip = keeper.keepForNewClip();
  giveUpClip();
  keeper.show({ projectId, kind: "clip", id: "other" }, context, []);
  expect(scrollTo).toHaveBeenCalled();
});
