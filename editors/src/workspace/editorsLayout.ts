import type { DetailViewVisibility } from "@corvane/page/appState";

/** In pixels, like all sizes here: a row of devices is as high wherever it stands. */
export const DEVICE_SECTION_HEIGHT = 340;
const DETAIL_HEADER_HEIGHT = 36;
export const DEVICE_VIEW_PANEL_HEIGHT = DEVICE_SECTION_HEIGHT + DETAIL_HEADER_HEIGHT;
const SMALLEST_CLIP_VIEW_HEIGHT = 160;
const SMALLEST_DETAIL_HEIGHT = 260;
/** The ruler and one track. */
const SMALLEST_ARRANGEMENT_HEIGHT = 188;

interface EditorsLayout {
  /** The devices stand alone, and the panel is exactly as high as they are. */
  readonly isDeviceOnly: boolean;
  /** What the arrangement gives to the devices under the clip, on top of what the panel has without them. */
  readonly stackedHeight: number;
  readonly minTopPixels: number;
  readonly minBottomPixels: number;
  readonly fixedBottomPixels: number | undefined;
}

/** How the arrangement and the panel below it share their height. */
export function editorsLayout(shown: DetailViewVisibility): EditorsLayout {
  const { clipViewVisible, deviceViewVisible, mixViewVisible } = shown;
  const isDeviceOnly = deviceViewVisible && !clipViewVisible && !mixViewVisible;
  const isStacked = deviceViewVisible && clipViewVisible && !mixViewVisible;
  return {
    isDeviceOnly,
    stackedHeight: isStacked ? DEVICE_SECTION_HEIGHT : 0,
    minTopPixels: clipViewVisible || mixViewVisible ? 0 : SMALLEST_ARRANGEMENT_HEIGHT,
    minBottomPixels: smallestDetailHeight(isStacked, deviceViewVisible),
    fixedBottomPixels: isDeviceOnly ? DEVICE_VIEW_PANEL_HEIGHT : undefined,
  };
}

function smallestDetailHeight(isStacked: boolean, hasDevices: boolean): number {
  if (isStacked) return SMALLEST_CLIP_VIEW_HEIGHT + DEVICE_VIEW_PANEL_HEIGHT;
  return hasDevices ? DEVICE_VIEW_PANEL_HEIGHT : SMALLEST_DETAIL_HEIGHT;
}
