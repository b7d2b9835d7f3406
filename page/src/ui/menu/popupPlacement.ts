/** The least distance between a popup and the window's edges. */
export const POPUP_VIEWPORT_MARGIN_PX = 10;
/** Between a trigger and what it opens. */
export const POPUP_GAP_PX = 4;

interface PopupPlacementRequest {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly viewportWidth: number;
  readonly viewportHeight: number;
}

/** Keeps a popup inside the window; of one that is too large, the top left part stays visible. */
export function clampPopupPosition(request: PopupPlacementRequest): { left: number; top: number } {
  const { x, y, width, height, viewportWidth, viewportHeight } = request;
  return { left: clampStart(x, width, viewportWidth), top: clampStart(y, height, viewportHeight) };
}

const clampStart = (start: number, size: number, viewportSize: number) =>
  Math.max(POPUP_VIEWPORT_MARGIN_PX, Math.min(start, viewportSize - size - POPUP_VIEWPORT_MARGIN_PX));

interface VerticalPlacementRequest {
  readonly triggerTop: number;
  readonly triggerBottom: number;
  readonly boundTop: number;
  readonly boundBottom: number;
  readonly preferredHeight?: number;
  readonly gap?: number;
  readonly viewportTop?: number;
  readonly viewportBottom?: number;
}

interface VerticalPlacement {
  readonly openUp: boolean;
  readonly maxHeight: number;
}

/** Above the trigger where the panel fits there, else below it, else where there is more room. */
export function chooseVerticalPlacement(request: VerticalPlacementRequest): VerticalPlacement {
  const { preferredHeight, viewportTop, viewportBottom } = request;
  const gap = finite(request.gap, POPUP_GAP_PX);
  const top = Math.max(finite(request.boundTop), finite(viewportTop, -Infinity));
  const bottom = Math.min(finite(request.boundBottom), finite(viewportBottom, Infinity));
  const above = Math.max(0, finite(request.triggerTop) - top - gap);
  const below = Math.max(0, bottom - finite(request.triggerBottom) - gap);
  const wanted = Math.max(0, finite(preferredHeight, Infinity));
  const openUp = above >= wanted || (below < wanted && above >= below);
  return { openUp, maxHeight: Math.floor(openUp ? above : below) };
}

interface PopoverPanelRequest extends Omit<VerticalPlacementRequest, "boundTop" | "boundBottom"> {
  readonly triggerLeft: number;
  readonly viewportHeight: number;
}

/** The same, as the position of a panel that begins at its trigger's left edge. */
export function placePopoverPanel(
  request: PopoverPanelRequest,
): VerticalPlacement & { readonly left: number; readonly top?: number; readonly bottom?: number } {
  const { viewportTop, viewportBottom } = request;
  const viewportHeight = finite(request.viewportHeight);
  const gap = finite(request.gap, POPUP_GAP_PX);
  const placement = chooseVerticalPlacement({
    ...request,
    boundTop: finite(viewportTop),
    boundBottom: finite(viewportBottom, viewportHeight),
  });
  const left = wholePixels(finite(request.triggerLeft));
  return placement.openUp
    ? { ...placement, left, bottom: wholePixels(viewportHeight - finite(request.triggerTop) + gap) }
    : { ...placement, left, top: wholePixels(finite(request.triggerBottom) + gap) };
}

const wholePixels = (value: number) => Math.max(0, Math.floor(value));

const finite = (value: number | undefined, fallback = 0): number =>
  value !== undefined && Number.isFinite(value) ? value : fallback;
