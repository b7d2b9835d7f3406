/*
 * Keeps the scroll position and zoom that the arrangement shows, in a store that starts from fixed
 * defaults. A change made through the setter goes into this store and then into the layout of the
 * project whose id the session store holds. A restored view takes the other way, from the layout
 * straight into this store, without passing through the setter.
 */
import { DEFAULT_ARRANGEMENT_VERTICAL_ZOOM, DEFAULT_ARRANGEMENT_ZOOM_BARS } from "@corvane/api-contracts";
import { sessionStore } from "@corvane/page/session";
import { defineStoreSlice } from "@corvane/page/store";
import {
  type ArrangementViewport,
  arrangementLayoutStore,
  onArrangementViewRestored,
  withoutMissing,
} from "./arrangementLayoutSlice.ts";

interface ArrangementState extends ArrangementViewport {
  /** Also keeps it in the open project's layout. */
  setArrangementViewport(viewport: Partial<ArrangementViewport>): void;
}

export const DEFAULT_ARRANGEMENT_VIEWPORT: ArrangementViewport = Object.freeze({
  arrangementScrollX: 0,
  arrangementScrollY: 0,
  arrangementZoomBars: DEFAULT_ARRANGEMENT_ZOOM_BARS,
  arrangementVerticalZoom: DEFAULT_ARRANGEMENT_VERTICAL_ZOOM,
});

/** What the arrangement shows of the open project. */
export const { slice: arrangementSlice, store: arrangementStore } = defineStoreSlice<ArrangementState>(
  "arrangement",
  (set, get) => ({
    ...DEFAULT_ARRANGEMENT_VIEWPORT,

    setArrangementViewport(viewport) {
      const given = withoutMissing(viewport);
      set(given);
      // Read after `set`, so that each pair holds the new value beside the one that wasn't given.
      const { arrangementScrollX, arrangementScrollY, arrangementZoomBars, arrangementVerticalZoom } = get();
      // Looks for the key, not the value: a scroll of 0 still counts as given.
      const isGiven = (...keys: (keyof ArrangementViewport)[]) => keys.some((key) => key in given);
      // A pair goes out whole or not at all: given only `arrangementScrollX`, the layout also gets
      // the current `arrangementScrollY`, but no zoom.
      arrangementLayoutStore.getState().setArrangementLayoutView(sessionStore.getState().projectId, {
        ...(isGiven("arrangementScrollX", "arrangementScrollY") && { arrangementScrollX, arrangementScrollY }),
        ...(isGiven("arrangementZoomBars", "arrangementVerticalZoom") && {
          arrangementZoomBars,
          arrangementVerticalZoom,
        }),
      });
    },
  }),
  {
    // It comes from the layout: written back there, it would count as the user's own choice.
    connect: () =>
      onArrangementViewRestored(
        ({ arrangementScrollX, arrangementScrollY, arrangementZoomBars, arrangementVerticalZoom }) =>
          arrangementStore.setState({
            arrangementScrollX,
            arrangementScrollY,
            arrangementZoomBars,
            arrangementVerticalZoom,
          }),
      ),
  },
);
