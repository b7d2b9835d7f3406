/*
 * Works out the menu's corner from the trigger's box, the window's size and a row count, with
 * fixed row heights instead of measuring the menu.
 */
import { POPUP_GAP_PX, POPUP_VIEWPORT_MARGIN_PX } from "@corvane/page/ui";

/**
 * Also sets the rendered width of the list, so that placement and display agree.
 */
export const GROUP_LIST_WIDTH = 168;
export const ENTRY_LIST_WIDTH = 216;
const ROW_HEIGHT = 32;
const HEADER_HEIGHT = 36;

interface MenuPlacementRequest {
  readonly trigger: Pick<DOMRect, "left" | "right" | "top" | "bottom">;
  /** Of the longer list. */
  readonly rowCount: number;
  readonly viewport: { readonly width: number; readonly height: number };
}

/** Below the trigger and to the right; towards the other side where the window ends. */
export function placeAutomationMenu({ trigger, rowCount, viewport }: MenuPlacementRequest) {
  const width = GROUP_LIST_WIDTH + POPUP_GAP_PX + ENTRY_LIST_WIDTH;
  // Nine rows take 9 · 32 + 36 = 324 px.
  const height = rowCount * ROW_HEIGHT + HEADER_HEIGHT;
  const below = trigger.bottom + POPUP_GAP_PX;
  const fitsRight = trigger.left + width <= viewport.width - POPUP_VIEWPORT_MARGIN_PX;
  const fitsBelow = below + height <= viewport.height - POPUP_VIEWPORT_MARGIN_PX;
  // Where neither side has room, the margin wins and the menu may cover the trigger.
  return {
    left: fitsRight ? trigger.left : Math.max(POPUP_VIEWPORT_MARGIN_PX, trigger.right - width),
    top: fitsBelow ? below : Math.max(POPUP_VIEWPORT_MARGIN_PX, trigger.top - height - POPUP_GAP_PX),
  };
}
