/*
 * Runs the two arrangement slices against a stubbed localStorage and checks when a layout is
 * stored and which value wins. Projects are opened through the same lifecycle as in the page, with
 * the session naming the open one. The cases cover changes made before reading, switching between
 * projects and tracks that no longer exist.
 */
import { ARRANGEMENT_LAYOUT_DEFAULTS } from "@corvane/api-contracts";
import { bindPageState } from "@corvane/page/project/core/testing";
import { sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { saveScroll } from "../scroll/saveScroll.ts";
import {
  arrangementLayoutLifecycle,
  arrangementLayoutSlice,
  arrangementLayoutStore,
} from "./arrangementLayoutSlice.ts";
import { arrangementSlice, arrangementStore } from "./arrangementSlice.ts";

const stored = new Map<string, string>();
const KEY = "ravo.projectLayout:";
/**
 * Gives null when nothing has been stored for the project.
 */
const recordOf = (projectId: string) => JSON.parse(stored.get(KEY + projectId) ?? "null");
const layout = () => arrangementLayoutStore.getState();

let unbinds: (() => void)[] = [];
beforeEach(() => {
  stored.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: vi.fn((key: string, value: string) => stored.set(key, value)),
  });
  // Bound anew for each test, and unbound in reverse order afterwards.
  unbinds = [bindPageState(), composeStoreSlices(arrangementLayoutSlice, arrangementSlice).bind()];
});
afterEach(() => {
  for (const unbind of unbinds.reverse()) unbind();
  vi.unstubAllGlobals();
});

/**
 * Leaves the previous project before the session names the new one, so that its layout is stored
 * under its own id.
 */
function open(projectId: string) {
  const { projectId: previous } = sessionStore.getState();
  if (previous) arrangementLayoutLifecycle.leave(previous);
  sessionStore.setState({ projectId });
  return arrangementLayoutLifecycle.open(projectId);
}

test("what the user does before the layout is read counts more than what was stored, and reading saves nothing", () => {
  stored.set(`${KEY}a`, JSON.stringify({ arrangementTrackHeights: { one: 100, two: 200 }, arrangementScrollX: 12 }));
  // 63.6 is rounded to 64 and overrides the stored 100, while the stored 200 for the other track
  // is cut to 180.
  layout().setArrangementTrackRowHeight("a", "one", 63.6);
  layout().setArrangementLayoutSelectedTrack("a", "two");
  expect(localStorage.setItem).not.toHaveBeenCalled();

  open("a");
  expect(localStorage.setItem).not.toHaveBeenCalled();
  expect(layout().arrangementLayoutByProject.get("a")).toMatchObject({
    arrangementTrackHeights: { one: 64, two: 180 },
    arrangementScrollX: 12,
    selectedTrackId: "two",
  });
  expect(arrangementStore.getState().arrangementScrollX).toBe(12);

  // A shift of 0.0005 is within the tolerance and isn't worth storing.
  arrangementStore.getState().setArrangementViewport({ arrangementScrollX: 12.0005 });
  expect(localStorage.setItem).not.toHaveBeenCalled();
  arrangementStore.getState().setArrangementViewport({ arrangementScrollY: 40 });
  expect(recordOf("a")).toMatchObject({ arrangementScrollY: 40, selectedTrackId: "two" });
});

test("a project that has no layout yet opens with the defaults, and a late scroll stays in its own project", () => {
  open("a").localFirst();
  arrangementStore.getState().setArrangementViewport({ arrangementScrollX: 30, arrangementZoomBars: 4 });
  const opening = open("b");
  expect(arrangementStore.getState()).toMatchObject({ arrangementScrollX: 0, arrangementZoomBars: 16 });

  // Project b is open by now, so this reaches the record of a and leaves the view alone.
  saveScroll("a", { arrangementScrollX: 50 });
  expect(arrangementStore.getState().arrangementScrollX).toBe(0);
  expect(recordOf("a")).toMatchObject({ arrangementScrollX: 50, arrangementZoomBars: 4 });

  opening.loaded({ ...ARRANGEMENT_LAYOUT_DEFAULTS, arrangementScrollX: 8, version: 1 });
  expect(arrangementStore.getState().arrangementScrollX).toBe(8);
});

test("tracks that are gone are forgotten, and only heights that there are can be reset", () => {
  open("a").localFirst();
  // 20 is raised to 48 and NaN becomes the default of 64; the valid 90 disappears with its track.
  layout().setArrangementTrackRowHeights("a", { one: 20, two: Number.NaN, three: 90 });
  layout().setArrangementLayoutSelectedTrack("a", "three");
  // Forgets the earlier writes, so that only those of the reset and the pruning would count.
  vi.mocked(localStorage.setItem).mockClear();
  layout().resetArrangementTrackRowHeights("a", ["four"]);
  layout().pruneArrangementLayout("a", ["one", "two"]);
  expect(localStorage.setItem).not.toHaveBeenCalled();
  expect(layout().arrangementLayoutByProject.get("a")).toMatchObject({
    arrangementTrackHeights: { one: 48, two: 64 },
    selectedTrackId: null,
  });
});
