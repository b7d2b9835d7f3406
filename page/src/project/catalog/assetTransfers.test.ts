/*
 * Checks the wording of transfer summaries, the pacing of summary reads and the way uploads drive
 * publications. The tests share one upload event, a third done, and override the fields that
 * matter. Pacing runs on fake time, while the publication test stands in for the desktop bridge
 * with a map of listeners that it calls by hand.
 */
import type { AssetTransferProgress, ProjectAssetSyncSummary } from "@corvane/agent";
import { afterEach, expect, it, vi } from "vitest";
import type { PublicationResult } from "../sync/publication/publicationResult.ts";
import {
  createAssetTransferRefresher,
  formatByteSize,
  resumePublicationOnUploads,
  summarizeAssetTransfers,
} from "./assetTransfers.ts";

// Fake time and the stubbed bridge would otherwise reach into the tests that follow.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const upload = (fields: Partial<AssetTransferProgress> = {}): AssetTransferProgress => ({
  projectId: "song",
  assetId: "take",
  direction: "upload",
  bytesTransferred: 1,
  byteLength: 3,
  transferState: "active",
  ...fields,
});

it("says in one line what is on its way", () => {
  // Zero and negative sizes read as 0 B, and 5 TB stays in GB because that is the largest unit.
  const sizes = [0, -1, 900, 1536, 10_240, 5 * 1024 ** 4].map(formatByteSize);
  expect(sizes).toEqual(["0 B", "0 B", "900 B", "1.5 KB", "10 KB", "5120 GB"]);
  const summary = { pendingUploadCount: 1, activeUploadCount: 1, localCollectedBytes: 3 * 1024 ** 2 };
  const nothing = { pendingDownloadCount: 0, activeDownloadCount: 0, failedTransferCount: 0, cloudReadyBytes: 0 };
  const uploading = { ...nothing, ...summary } as ProjectAssetSyncSummary;
  expect(summarizeAssetTransfers(uploading, null)).toBe("2 assets uploading · 3 MB local");
  expect(summarizeAssetTransfers(null, upload())).toBe("Uploading asset (33%)");
  // Without a length there is no percentage to give, so nothing is said at all.
  expect(summarizeAssetTransfers(null, upload({ byteLength: 0 }))).toBeNull();
  expect(summarizeAssetTransfers(null, upload({ transferState: "pending", refusal: "No room" }))).toBe("No room");
});

it("reads the summary at a transfer's beginning and end, and now and then in between", () => {
  vi.useFakeTimers();
  const refreshSummary = vi.fn();
  const { handleProgress } = createAssetTransferRefresher({ refreshSummary });
  const callsAfter = (act: () => void) => {
    act();
    return refreshSummary.mock.calls.length;
  };
  expect(callsAfter(() => handleProgress(upload()))).toBe(1);
  expect(
    callsAfter(() => {
      // The first of these updates starts the 2000 ms wait. Nine steps of 200 ms come to 1800, so
      // no read is due yet, and the next 200 ms bring it. Had later updates pushed the wait back,
      // it would not come then.
      for (let count = 0; count < 9; count++) {
        handleProgress(upload());
        vi.advanceTimersByTime(200);
      }
    }),
  ).toBe(1);
  expect(callsAfter(() => vi.advanceTimersByTime(200))).toBe(2);
  handleProgress(upload());
  // The update before this has started another wait. Completion reads at once and cancels it, so
  // the 5000 ms that follow add nothing.
  expect(callsAfter(() => handleProgress(upload({ transferState: "completed" })))).toBe(3);
  expect(callsAfter(() => vi.advanceTimersByTime(5000))).toBe(3);
});

it("lets a publication go on after each upload, and ends the wait for a sound that won't come", async () => {
  const listeners = new Map<string, (payload: unknown) => void>();
  const on = (event: string, listener: (payload: unknown) => void) => {
    listeners.set(event, listener);
    return () => listeners.delete(event);
  };
  vi.stubGlobal("corvaneDesktop", { localProject: { invoke: vi.fn(), on } });
  const resultOf = (outcome: string) => ({ projectId: "song", outcome }) as PublicationResult;
  const publicationCoordinator = {
    resumePublicationAfterUploads: async () => resultOf("finalized"),
    blockPublicationOnFailedUpload: async () => resultOf("blocked"),
  };
  const onResult = vi.fn();
  const stop = resumePublicationOnUploads({ publicationCoordinator, onResult });
  listeners.get("localproject/asset-transfer-progress")!(upload());
  listeners.get("localproject/asset-transfer-complete")!({ projectId: "song" });
  // A single result also shows that the active progress event before it led to none.
  await vi.waitFor(() => expect(onResult.mock.calls).toEqual([[resultOf("finalized")]]));
  listeners.get("localproject/asset-transfer-progress")!(upload({ transferState: "failed" }));
  await vi.waitFor(() => expect(onResult).toHaveBeenLastCalledWith(resultOf("blocked")));
  stop();
  // Stopping has to take off both listeners.
  expect(listeners.size).toBe(0);
});
