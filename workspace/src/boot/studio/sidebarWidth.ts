/*
 * Keeps the rules for the sidebar's width: the limits, the clamping that stored and dragged widths
 * both pass, and the offset published on the root element for the styles.
 */
import { shellStore } from "@corvane/page/appState";
import { RESIZE_SEPARATOR_SIZE } from "@corvane/page/ui";
import { useLayoutEffect } from "react";

/**
 * Used while no width is stored.
 */
const DEFAULT_WIDTH = 212;
export const MIN_SIDEBAR_WIDTH = 204;
export const MAX_SIDEBAR_WIDTH = 320;

export const useSidebarWidth = (): number =>
  shellStore(({ panelSizes }) => clampSidebarWidth(panelSizes.sidebarWidth ?? DEFAULT_WIDTH));

/**
 * The result lies within 204 to 320: 150 gives 204, 400 gives 320, and 212 stays as it is.
 */
export const clampSidebarWidth = (width: number): number =>
  Math.min(MAX_SIDEBAR_WIDTH, Math.max(MIN_SIDEBAR_WIDTH, width));

/** Lets every style of the page know how far the sidebar reaches. */
export function usePublishedSidebarOffset(isShown: boolean, width: number): void {
  // A layout effect, so the offset is in place before the browser paints; otherwise a frame could
  // show the old one.
  useLayoutEffect(() => publishSidebarOffset(isShown, width), [isShown, width]);
}

/** Answers how to take it back. */
export function publishSidebarOffset(isShown: boolean, width: number): () => void {
  const { style, dataset } = document.documentElement;
  style.setProperty("--desktop-sidebar-offset", isShown ? `${width + RESIZE_SEPARATOR_SIZE}px` : "0px");
  // Never cleared here for a hidden sidebar: the cleanup of the previous call has to run first, as
  // React sees to in the hook above.
  if (isShown) dataset.desktopSidebarFlush = "true";
  return () => {
    style.removeProperty("--desktop-sidebar-offset");
    delete dataset.desktopSidebarFlush;
  };
}
