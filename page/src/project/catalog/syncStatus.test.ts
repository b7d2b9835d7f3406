/*
 * Checks the wording and visibility of the sync badge by running a lifecycle and a sync status
 * through the mode, the presentation and the badge in turn, as one chain. The presentation is then
 * checked on its own for what the badge doesn't show, such as the detail text.
 */
import { expect, it } from "vitest";
import { CLOUD_COPY_IS_GONE } from "../sync/coordinator/newerLocalCopy.ts";
import { getSyncStatusBadge, getSyncStatusPresentation, syncChipMode } from "./syncStatus.ts";

it("has a quiet badge while all goes well, and a name for what needs the user", () => {
  const badge = (lifecycle: string | undefined, syncStatus: "synced" | "offline" | "conflict", tooltip?: string) => {
    // Passed with every status, though only "conflict" takes it up: the synced and offline cases
    // below keep their usual titles.
    const syncBlocked = "cloud_history_needs_repair" as const;
    const { label, showLabel, ...shown } = getSyncStatusBadge({
      mode: syncChipMode(lifecycle),
      syncStatus,
      syncStatusPresentation: getSyncStatusPresentation(syncStatus, 3, { syncBlocked }),
      lifecycleStatusDisplay: tooltip ? { label: "", actionHint: null, tooltip } : null,
    });
    return [label, showLabel, shown.tooltip];
  };
  expect(badge(undefined, "synced")).toEqual(["Synced", false, "Project synced"]);
  expect(badge("cloud_backed", "offline")).toEqual(["Offline", true, null]);
  // The presentation is titled "Cloud sync paused" here, yet the badge keeps the shorter conflict
  // label.
  expect(badge("cloud_backed", "conflict")).toEqual(["Sync conflict", true, null]);
  expect(badge("local_only", "synced", "On this device only")).toEqual(["Sync to cloud", false, "On this device only"]);
  // Without a lifecycle display there is no tooltip to take over, so it is null.
  expect(badge("publish_blocked", "synced")).toEqual(["Publish blocked", true, null]);
  const paused = getSyncStatusPresentation("conflict", 0, { syncBlocked: "cloud_history_needs_repair" });
  expect(paused).toMatchObject({ title: "Cloud sync paused", iconClassName: "error" });
  expect(getSyncStatusPresentation("synced", 1).detail).toBe("1 change pending");
  // The reason of a lost cloud copy replaces the usual conflict detail.
  expect(getSyncStatusPresentation("conflict", 0, { reason: CLOUD_COPY_IS_GONE }).detail).toBe(CLOUD_COPY_IS_GONE);
});
