// What of a sound's file the audio clip editor shows: at zoom 1 all of it, from second 0.

import { normalizeWheelDelta } from "../../timeline/wheel/wheelDelta.ts";

export const MIN_CLIP_ZOOM = 1;
export const MAX_CLIP_ZOOM = 16;
export const CLIP_ZOOM_STEPS = [1, 2, 4, 8, 16] as const;
/** Per pixel of the wheel's way. */
export const WHEEL_ZOOM_SENSITIVITY = 0.0035;
/** A wheel that is flung zooms no further at once. */
const MAX_WHEEL_TRAVEL_PX = 240;

/** Until the view has been measured. */
export const INITIAL_VIEWPORT_WIDTH_PX = 1;
/** What of a trim handle can be taken, centred on the edge, and what of it is seen. */
export const TRIM_HANDLE_WIDTH_PX = 14;
export const TRIM_HANDLE_LINE_WIDTH_PX = 4;
/** A crossfade that the inspector switches on is at least this long. */
export const MIN_INSPECTOR_CROSSFADE_SECONDS = 0.01;
/** In light themes, waveforms are the track's colour mixed by this share into the text's. */
export const LIGHT_WAVEFORM_TINT = 0.42;

const TOLERANCE = 1e-6;

export interface ClipView {
  /** Of the whole file. */
  readonly assetSeconds: number;
  readonly zoom: number;
  /** The second at the left edge. */
  readonly viewStart: number;
}

export const clampClipZoom = (zoom: number): number =>
  Number.isFinite(zoom) && zoom > 0 ? Math.min(MAX_CLIP_ZOOM, Math.max(MIN_CLIP_ZOOM, zoom)) : MIN_CLIP_ZOOM;

export const visibleSeconds = ({ assetSeconds, zoom }: Pick<ClipView, "assetSeconds" | "zoom">): number =>
  assetSeconds > 0 ? assetSeconds / Math.max(1, zoom) : 0;

/** "2×", and between the steps "3.0×". */
export function formatZoomLabel(zoom: number): string {
  const clamped = clampClipZoom(zoom);
  const step = CLIP_ZOOM_STEPS.find((each) => Math.abs(each - clamped) <= 0.05);
  return `${step ?? clamped.toFixed(1)}×`;
}

export function nextZoomStep(zoom: number, direction: "in" | "out"): number {
  const clamped = clampClipZoom(zoom);
  return direction === "in"
    ? (CLIP_ZOOM_STEPS.find((step) => step > clamped + TOLERANCE) ?? MAX_CLIP_ZOOM)
    : (CLIP_ZOOM_STEPS.findLast((step) => step < clamped - TOLERANCE) ?? MIN_CLIP_ZOOM);
}

export const canZoomIn = (zoom: number): boolean => zoom < MAX_CLIP_ZOOM - TOLERANCE;
export const canZoomOut = (zoom: number): boolean => zoom > MIN_CLIP_ZOOM + TOLERANCE;

/** Up is closer. */
export function zoomFromWheel(zoom: number, deltaY: number): number {
  if (!Number.isFinite(deltaY)) return clampClipZoom(zoom);
  const travel = Math.min(MAX_WHEEL_TRAVEL_PX, Math.max(-MAX_WHEEL_TRAVEL_PX, deltaY));
  return clampClipZoom(zoom * Math.exp(-travel * WHEEL_ZOOM_SENSITIVITY));
}

/** Where the view begins after a zoom that leaves the anchor in its place on the screen. */
export function zoomAroundAnchor(view: ClipView, nextZoom: number, anchorSeconds: number): ClipView {
  const zoom = clampClipZoom(nextZoom);
  const [before, after] = [visibleSeconds(view), visibleSeconds({ ...view, zoom })];
  const share = before > 0 ? (anchorSeconds - view.viewStart) / before : 0.5;
  const viewStart = clampScrollOffset(anchorSeconds - share * after, view.assetSeconds, after);
  return { ...view, zoom, viewStart };
}

type Box = Pick<DOMRect, "left" | "top" | "width" | "height">;

export interface ZoomAnchorPlace {
  readonly pointer: { readonly clientX: number; readonly clientY: number } | null;
  /** The strip that shows the whole file, and the view below it. */
  readonly overview: Box | null;
  readonly viewport: Box | null;
}

/** The second under the pointer. */
export function zoomAnchorSeconds({ pointer, overview, viewport }: ZoomAnchorPlace, view: ClipView): number {
  const visible = visibleSeconds(view);
  if (pointer && overview && overview.width > 0 && isInside(pointer, overview)) {
    return ((pointer.clientX - overview.left) / overview.width) * view.assetSeconds;
  }
  if (pointer && viewport && viewport.width > 0) {
    return pixelsToSeconds(pointer.clientX - viewport.left, view.viewStart, visible, viewport.width);
  }
  return view.viewStart + visible / 2;
}

const isInside = ({ clientX: x, clientY: y }: NonNullable<ZoomAnchorPlace["pointer"]>, box: Box): boolean =>
  x >= box.left && x <= box.left + box.width && y >= box.top && y <= box.top + box.height;

export function clampScrollOffset(offset: number, contentLength: number, viewportLength: number): number {
  const last = Math.max(0, contentLength - viewportLength);
  return Number.isFinite(offset) ? Math.min(last, Math.max(0, offset)) : 0;
}

/** Where the view begins after the wheel has gone sideways. */
export function panFromWheel(view: ClipView, deltaPixels: number, viewportWidth: number): number {
  const visible = visibleSeconds(view);
  const canPan = visible > 0 && viewportWidth > 0 && Number.isFinite(deltaPixels);
  const way = canPan ? (deltaPixels / viewportWidth) * visible : 0;
  return clampScrollOffset(view.viewStart + way, view.assetSeconds, visible);
}

export const secondsToPixels = (seconds: number, viewStart: number, visible: number, width: number): number =>
  visible > 0 && width > 0 ? ((seconds - viewStart) / visible) * width : 0;

/** A take's start and length, added up, can end a hair beyond its file. */
export const isInView = (pixels: number, width: number): boolean => pixels > -0.5 && pixels < width + 0.5;

/** Beyond either side, the side counts. */
export const pixelsToSeconds = (pixels: number, viewStart: number, visible: number, width: number): number =>
  visible > 0 && width > 0 ? viewStart + visible * Math.min(1, Math.max(0, pixels / width)) : viewStart;

type Wheel = Pick<WheelEvent, "deltaX" | "deltaY" | "deltaMode" | "shiftKey">;

/** The wheel's way in pixels. Less than one isn't meant. */
export const verticalWheelPixels = ({ deltaY, deltaMode }: Wheel): number =>
  atLeastOne(normalizeWheelDelta(deltaY, deltaMode));

/** With Shift, a wheel that knows only up and down goes sideways. */
export const horizontalWheelPixels = (wheel: Wheel): number =>
  atLeastOne(normalizeWheelDelta(wheel.deltaX, wheel.deltaMode)) || (wheel.shiftKey ? verticalWheelPixels(wheel) : 0);

const atLeastOne = (pixels: number): number => (Math.abs(pixels) >= 1 ? pixels : 0);

export const formatSecondsFixed3 = (seconds: number): string => fixed(seconds, 3);
export const formatSecondsFixed1 = (seconds: number): string => fixed(seconds, 1);

const fixed = (value: number, digits: number): string => (Number.isFinite(value) ? value : 0).toFixed(digits);
