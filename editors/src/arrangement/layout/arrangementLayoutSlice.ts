/*
 * Keeps row heights, visible automation, zoom, scroll and selected track for each project, and
 * carries them between memory and storage. Setters go through change, which puts a new layout and
 * stores it once that project has been hydrated. The lifecycle drives this: open hydrates from
 * what is stored, or shows defaults until localFirst or loaded supplies a layout, and leave stores
 * a last time. Hydrating merges with what is held already, and for the open project it also emits
 * the view and restores the selection.
 */
import {
  ARRANGEMENT_LAYOUT_DEFAULTS,
  type ArrangementLayout,
  clampArrangementTrackHeight,
  clampArrangementVerticalZoom,
  clampArrangementZoomBars,
  clampLayoutScroll,
  DEFAULT_TRACK_HEIGHT,
  LAYOUT_SCROLL_TOLERANCE,
  LAYOUT_ZOOM_TOLERANCE,
  readArrangementLayout,
  sanitizeSelectedTrackId,
} from "@corvane/api-contracts";
import { getAppView, selectionStore } from "@corvane/page/appState";
import { selectTrack } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { createEventChannel, defineStoreSlice } from "@corvane/page/store";
import {
  persistArrangementLayout,
  readStoredArrangementLayout,
} from "../../pianoRoll/model/layout/storedProjectLayout.ts";

/** What the lanes show of a project. */
export type ArrangementViewport = Pick<
  ArrangementLayout,
  "arrangementScrollX" | "arrangementScrollY" | "arrangementZoomBars" | "arrangementVerticalZoom"
>;

/** How the user left one project's arrangement. */
interface ArrangementLayoutState
  extends Pick<ArrangementLayout, "arrangementTrackHeights" | "automationVisibilityByTrack">,
    Partial<ArrangementViewport> {
  /** Missing until a track has been selected, or the stored layout has been read. */
  readonly selectedTrackId?: string | null;
  /** The stored layout has been read: from now on, changes are stored. */
  readonly persistable: boolean;
}

/**
 * Callers may pass on a project that isn't there yet; reading then gives defaults and changes are
 * dropped.
 */
type ProjectId = string | null | undefined;

interface ArrangementLayoutSliceState {
  arrangementLayoutByProject: ReadonlyMap<string, ArrangementLayoutState>;
  getArrangementTrackRowHeight(projectId: ProjectId, trackId: string): number;
  setArrangementTrackRowHeight(projectId: ProjectId, trackId: string, height: number): void;
  setArrangementTrackRowHeights(projectId: ProjectId, heights: Readonly<Record<string, number>>): void;
  resetArrangementTrackRowHeight(projectId: ProjectId, trackId: string): void;
  resetArrangementTrackRowHeights(projectId: ProjectId, trackIds: readonly string[]): void;
  setArrangementLayoutView(projectId: ProjectId, view: Partial<ArrangementViewport>): void;
  setArrangementLayoutSelectedTrack(projectId: ProjectId, trackId: string | null): void;
  setTrackAutomationVisible(projectId: ProjectId, trackId: string | null | undefined, isVisible: boolean): void;
  hydrateArrangementLayout(projectId: string, layout: unknown): void;
  persistArrangementLayoutIfReady(projectId: string): void;
  /** Forgets all tracks but these. */
  pruneArrangementLayout(projectId: ProjectId, trackIds: readonly string[]): void;
}

/**
 * Frozen because all projects without a layout start from this one object; changes are spread into
 * a new one.
 */
const NEW_LAYOUT: ArrangementLayoutState = Object.freeze({
  arrangementTrackHeights: Object.freeze({}),
  automationVisibilityByTrack: Object.freeze({}),
  persistable: false,
});

/**
 * Only the listening side is exported, so the view can be restored from this module alone.
 */
const viewRestored = createEventChannel<ArrangementViewport>("arrangementViewRestored");
/** Tells what the open project's arrangement showed when it was left. */
export const onArrangementViewRestored = viewRestored.on;

export const { slice: arrangementLayoutSlice, store: arrangementLayoutStore } =
  defineStoreSlice<ArrangementLayoutSliceState>("arrangementLayout", (set, get) => {
    // Builds a new Map each time, so that subscribers who compare references notice the change. A
    // later entry with the same key replaces the earlier one.
    const put = (projectId: string, layout: ArrangementLayoutState) =>
      set(({ arrangementLayoutByProject }) => ({
        arrangementLayoutByProject: new Map([...arrangementLayoutByProject, [projectId, layout]]),
      }));
    const layoutOf = (projectId: ProjectId) => get().arrangementLayoutByProject.get(projectId ?? "");

    /** Changes a project's layout and stores it; null when nothing changes. */
    function change(
      projectId: ProjectId,
      edit: (layout: ArrangementLayoutState) => Partial<ArrangementLayoutState> | null,
    ): void {
      if (!projectId) return;
      // The first change to an unknown project starts from an empty layout that isn't persistable
      // yet, so it is held in memory but not stored.
      const layout = layoutOf(projectId) ?? NEW_LAYOUT;
      const changes = edit(layout);
      if (!changes) return;
      put(projectId, { ...layout, ...changes });
      // Comes after put, because it reads the layout back from the store.
      get().persistArrangementLayoutIfReady(projectId);
    }

    return {
      arrangementLayoutByProject: new Map(),

      getArrangementTrackRowHeight(projectId, trackId) {
        const height = layoutOf(projectId)?.arrangementTrackHeights[trackId];
        // A missing height is undefined, which isn't finite either, so unknown tracks get the
        // default as well.
        return Number.isFinite(height) ? height! : DEFAULT_TRACK_HEIGHT;
      },

      setArrangementTrackRowHeight: (projectId, trackId, height) =>
        get().setArrangementTrackRowHeights(projectId, { [trackId]: height }),

      setArrangementTrackRowHeights: (projectId, heights) =>
        change(projectId, ({ arrangementTrackHeights }) => {
          const entries = Object.entries(heights);
          // Without this, an empty record would still replace the layout and cause a write.
          if (entries.length === 0) return null;
          const clamped = entries.map(([trackId, height]) => [trackId, clampArrangementTrackHeight(height)]);
          return { arrangementTrackHeights: { ...arrangementTrackHeights, ...Object.fromEntries(clamped) } };
        }),

      resetArrangementTrackRowHeight: (projectId, trackId) =>
        get().resetArrangementTrackRowHeights(projectId, [trackId]),

      // A height is reset by removing its entry, so the track follows the default again. When none
      // of the tracks has one, nothing is stored.
      resetArrangementTrackRowHeights: (projectId, trackIds) =>
        change(projectId, ({ arrangementTrackHeights }) =>
          trackIds.some((id) => Object.hasOwn(arrangementTrackHeights, id))
            ? { arrangementTrackHeights: keepEntries(arrangementTrackHeights, (id) => !trackIds.includes(id)) }
            : null,
        ),

      setArrangementLayoutView: (projectId, view) => change(projectId, (layout) => changedView(layout, view)),

      setArrangementLayoutSelectedTrack: (projectId, trackId) =>
        change(projectId, (layout) => {
          const selectedTrackId = sanitizeSelectedTrackId(trackId);
          // A selection that was never set counts as null here, so deselecting in a fresh layout
          // changes nothing.
          return selectedTrackId === (layout.selectedTrackId ?? null) ? null : { selectedTrackId };
        }),

      setTrackAutomationVisible: (projectId, trackId, isVisible) =>
        change(projectId, ({ automationVisibilityByTrack }) =>
          trackId
            ? { automationVisibilityByTrack: { ...automationVisibilityByTrack, [trackId]: Boolean(isVisible) } }
            : null,
        ),

      // Takes in a layout from storage or the service and allows storing from then on. It writes
      // nothing itself; callers who want that do it afterwards.
      hydrateArrangementLayout(projectId, layout) {
        const loaded = { ...readArrangementLayout(layout), persistable: true };
        const held = layoutOf(projectId);
        const merged = held ? mergeHeldLayout(loaded, held) : loaded;
        put(projectId, merged);
        // An answer may come after the user has moved to another project. Its layout is kept, but
        // view and selection belong to the open one.
        if (projectId !== sessionStore.getState().projectId) return;
        viewRestored.emit(merged);
        restoreSelectedTrack(merged.selectedTrackId);
      },

      persistArrangementLayoutIfReady(projectId) {
        const layout = layoutOf(projectId);
        // Before hydration the layout holds only what was changed so far, and storing that would
        // overwrite the complete record.
        if (layout?.persistable) persistArrangementLayout(projectId, readArrangementLayout(layout));
      },

      pruneArrangementLayout(projectId, trackIds) {
        const layout = layoutOf(projectId);
        if (!projectId || !layout) return;
        const listed = new Set(trackIds);
        const { arrangementTrackHeights, automationVisibilityByTrack, selectedTrackId } = layout;
        // keepEntries returns the same record when nothing is dropped, so comparing references
        // below is enough to see whether anything changed.
        const pruned = {
          arrangementTrackHeights: keepEntries(arrangementTrackHeights, (id) => listed.has(id)),
          automationVisibilityByTrack: keepEntries(automationVisibilityByTrack, (id) => listed.has(id)),
        };
        const isSelectionGone = Boolean(selectedTrackId && !listed.has(selectedTrackId));
        const isSame =
          !isSelectionGone &&
          pruned.arrangementTrackHeights === arrangementTrackHeights &&
          pruned.automationVisibilityByTrack === automationVisibilityByTrack;
        // Uses put and not change, so pruning alone is not stored; the next stored change takes it
        // along.
        if (!isSame) put(projectId, { ...layout, ...pruned, ...(isSelectionGone && { selectedTrackId: null }) });
      },
    };
  });

/** Zooms are written in pairs, and so are scroll positions; a pair of which nothing is given stays. */
function changedView(
  layout: ArrangementLayoutState,
  view: Partial<ArrangementViewport>,
): Partial<ArrangementViewport> | null {
  // Lays the given values over the held ones, so the half of a pair that wasn't given keeps its
  // value. With only a zoom of 4 bars given, the vertical zoom is written again as it was.
  const { arrangementZoomBars, arrangementVerticalZoom, arrangementScrollX, arrangementScrollY } = {
    ...layout,
    ...withoutMissing(view),
  };
  // A pair with nothing given becomes false, which adds nothing when it is spread at the end.
  const isGiven = (...keys: (keyof ArrangementViewport)[]) => keys.some((key) => view[key] != null);
  const zoom = isGiven("arrangementZoomBars", "arrangementVerticalZoom") && {
    arrangementZoomBars: clampArrangementZoomBars(arrangementZoomBars),
    arrangementVerticalZoom: clampArrangementVerticalZoom(arrangementVerticalZoom),
  };
  const scroll = isGiven("arrangementScrollX", "arrangementScrollY") && {
    arrangementScrollX: clampLayoutScroll(arrangementScrollX),
    arrangementScrollY: clampLayoutScroll(arrangementScrollY),
  };
  // Both pairs must be close to the held values to count as unchanged. Scrolling from 12 to
  // 12.0005 gives null, and so change stores nothing.
  const isSame =
    (!zoom || isNear(layout, zoom, LAYOUT_ZOOM_TOLERANCE)) &&
    (!scroll || isNear(layout, scroll, LAYOUT_SCROLL_TOLERANCE));
  return isSame ? null : { ...zoom, ...scroll };
}

/**
 * A value that isn't held yet becomes NaN, and no comparison with NaN is true, so the first value
 * given always counts as a change.
 */
const isNear = (held: Partial<ArrangementViewport>, next: Partial<ArrangementViewport>, tolerance: number): boolean =>
  (Object.entries(next) as [keyof ArrangementViewport, number][]).every(
    ([key, value]) => Math.abs((held[key] ?? Number.NaN) - value) < tolerance,
  );

/**
 * Drops null and undefined but keeps 0 and false, so a held scroll of 0 still wins over a stored
 * one.
 */
export const withoutMissing = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null)) as Partial<Fields>;

/** What the user has done since the page knows the project counts more than what was stored. */
const mergeHeldLayout = (
  loaded: ArrangementLayout & ArrangementLayoutState,
  held: ArrangementLayoutState,
): ArrangementLayout & ArrangementLayoutState => ({
  ...loaded,
  ...withoutMissing(held),
  arrangementTrackHeights: { ...loaded.arrangementTrackHeights, ...held.arrangementTrackHeights },
  automationVisibilityByTrack: { ...loaded.automationVisibilityByTrack, ...held.automationVisibilityByTrack },
  persistable: true,
});

function restoreSelectedTrack(trackId: string | null): void {
  // Selects only a track that the project has and that isn't selected already; otherwise the
  // current selection stays.
  if (trackId && trackId !== selectionStore.getState().trackId && getAppView().entities.tracks.has(trackId)) {
    selectTrack(trackId);
  }
}

/** The same record when all of it is kept. */
function keepEntries<Value>(
  record: Record<string, Value>,
  isKept: (trackId: string) => boolean,
): Record<string, Value> {
  const entries = Object.entries(record);
  const kept = entries.filter(([trackId]) => isKept(trackId));
  return kept.length === entries.length ? record : Object.fromEntries(kept);
}

/** What happens to the layout when projects are opened and left. */
export const arrangementLayoutLifecycle = {
  // Has no effect on a project whose layout was never hydrated.
  leave: (projectId: string): void => arrangementLayoutStore.getState().persistArrangementLayoutIfReady(projectId),
  // Call it once the session names the project; otherwise neither the view nor the selection is
  // restored. The caller then reports through one of the returned functions where the layout comes
  // from.
  open(projectId: string) {
    const { hydrateArrangementLayout, persistArrangementLayoutIfReady } = arrangementLayoutStore.getState();
    // Read once for the whole opening: localFirst relies on the same result to know whether
    // hydration has already happened.
    const stored = readStoredArrangementLayout(projectId);
    if (stored) hydrateArrangementLayout(projectId, stored);
    // Until more is known, the view must not stand where the project before this one was left.
    else if (projectId === sessionStore.getState().projectId) {
      const held = arrangementLayoutStore.getState().arrangementLayoutByProject.get(projectId);
      // Values the user has already set in this project win over the defaults. Only the view is
      // told; the layout stays unhydrated and isn't stored yet.
      viewRestored.emit({ ...ARRANGEMENT_LAYOUT_DEFAULTS, ...withoutMissing(held ?? {}) });
    }
    return {
      /** The project is on this device only. */
      localFirst(): void {
        // Hydrating with defaults makes the layout persistable, so changes are stored from now on
        // even though there was no record.
        if (!stored) hydrateArrangementLayout(projectId, ARRANGEMENT_LAYOUT_DEFAULTS);
      },
      /** The hosted service has answered with the project's layout. */
      loaded(layout: unknown): void {
        // What is held by now, including a layout read from this device, wins over the service's
        // answer. The merged result is then stored.
        hydrateArrangementLayout(projectId, layout);
        persistArrangementLayoutIfReady(projectId);
      },
    };
  },
};
