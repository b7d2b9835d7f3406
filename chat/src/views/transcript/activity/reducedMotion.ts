/*
 * Reads the reduced-motion setting from its media query and renders the components that use it
 * again when it changes.
 */
import { useSyncExternalStore } from "react";

const query = () => globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");

/**
 * Without `matchMedia`, motion counts as allowed.
 */
export const prefersReducedMotion = (): boolean => query()?.matches ?? false;

export const usePrefersReducedMotion = (): boolean => useSyncExternalStore(subscribe, prefersReducedMotion);

function subscribe(listener: () => void): () => void {
  const media = query();
  // The same query object is kept for removal, since each `matchMedia` call gives a new one.
  media?.addEventListener("change", listener);
  return () => media?.removeEventListener("change", listener);
}
