/*
 * Turns a content hash into the state of its outline, from idle through loading to ready, missing
 * or error. An entry that is already cached is shown at once and nothing is loaded. Otherwise an
 * effect loads it, and looks again when a transfer of assets for the open project completes. The
 * result goes into state together with its hash, and the view is worked out from both on each
 * render.
 */
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { useEffect, useMemo, useState } from "react";
import { cachedPeakEntry, loadPeakCacheEntry, type PeakCacheEntry, type PeakCacheResult } from "./peakCache.ts";

export type PeakStatus = "idle" | "loading" | "ready" | "missing" | "error";

export interface PeakCacheView {
  readonly entry: PeakCacheEntry | null;
  readonly status: PeakStatus;
  readonly error: string | null;
}

const IDLE: PeakCacheView = { entry: null, status: "idle", error: null };
const LOADING: PeakCacheView = { entry: null, status: "loading", error: null };

/** The outline of a sound, and how far it is with it. */
export function usePeakCacheEntry(contentHash: string | null | undefined): PeakCacheView {
  const held = useMemo(() => (contentHash ? cachedPeakEntry(contentHash) : undefined), [contentHash]);
  // The hash is kept beside the view so that, after a switch to another sound, the old result no
  // longer matches and counts as loading.
  const [loaded, setLoaded] = useState<{ readonly contentHash: string; readonly view: PeakCacheView } | null>(null);
  const view = viewOf(contentHash, held, loaded);

  // A dependency of the effect: once an entry is there, the cleanup stops the listening. After
  // "missing" or "error" it goes on.
  const hasEntry = view.entry !== null;
  useEffect(() => {
    if (!contentHash || hasEntry) return undefined;
    let isWanted = true;
    let isLoading = false;
    let hasMoreArrived = false;
    async function load(hash: string) {
      isLoading = true;
      let result: PeakCacheResult;
      do {
        // Cleared before the wait, so that a transfer completing during the load is noticed and
        // leads to another round.
        hasMoreArrived = false;
        result = await loadPeakCacheEntry(hash);
      } while (isWanted && hasMoreArrived && !(result.ok && result.entry));
      isLoading = false;
      if (isWanted) setLoaded({ contentHash: hash, view: viewOfResult(result) });
    }
    load(contentHash);
    // On a device that the project has just come to, the sounds arrive after the clips, also while one is looked for.
    const stopListening = getLocalProjectBridge()?.onAssetTransferComplete(({ projectId }) => {
      if (projectId !== sessionStore.getState().projectId) return;
      hasMoreArrived = true;
      // While a load runs, the flag alone is enough; a second load would run beside the first.
      if (!isLoading) load(contentHash);
    });
    return () => {
      isWanted = false;
      stopListening?.();
    };
  }, [contentHash, hasEntry]);
  return view;
}

function viewOf(
  contentHash: string | null | undefined,
  held: PeakCacheEntry | undefined,
  loaded: { readonly contentHash: string; readonly view: PeakCacheView } | null,
): PeakCacheView {
  if (!contentHash) return IDLE;
  if (held) return { entry: held, status: "ready", error: null };
  return loaded?.contentHash === contentHash ? loaded.view : LOADING;
}

function viewOfResult(result: PeakCacheResult): PeakCacheView {
  if (!result.ok) return { entry: null, status: "error", error: result.error };
  return { entry: result.entry, status: result.entry ? "ready" : "missing", error: null };
}
