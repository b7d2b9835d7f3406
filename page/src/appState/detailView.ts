/** What the panel below the arrangement shows; "stacked" is clip and device one above the other. */
export type DetailViewMode = "clip" | "device" | "stacked" | "mix";

export interface DetailViewVisibility {
  readonly clipViewVisible: boolean;
  readonly deviceViewVisible: boolean;
  readonly mixViewVisible: boolean;
}

export function detailViewModeOf(clipVisible: boolean, deviceVisible: boolean, mixVisible: boolean): DetailViewMode {
  if (mixVisible) return "mix";
  if (deviceVisible) return clipVisible ? "stacked" : "device";
  return "clip";
}

export const detailViewVisibility = (mode: DetailViewMode): DetailViewVisibility => ({
  clipViewVisible: mode === "clip" || mode === "stacked",
  deviceViewVisible: mode === "device" || mode === "stacked",
  mixViewVisible: mode === "mix",
});
