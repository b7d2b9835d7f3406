/*
 * Checks what a catalogue row offers in several install states, and which tracks are found to play
 * an instrument. The casts to never let the fixtures hold little more than what these functions
 * read.
 */
import { appStorePort, setProjectReplica } from "@corvane/page/appState";
import { expect, it } from "vitest";
import {
  attachInstallRecords,
  canDownloadInstrument,
  canRemoveInstrumentDownload,
  tracksUsingInstrument,
} from "./catalogRows.ts";
import type { InstallStatus } from "./installRecord.ts";

it("offers what can be done with an instrument", () => {
  const offers = (status: InstallStatus, source: "bundled" | "downloaded", usesLocalAssets = false, busyId = "") => {
    const [row] = attachInstallRecords({ instruments: [{ id: "Piano" }] } as never, [
      { instrumentId: "Piano", status, source } as never,
    ]);
    // Download comes first, removal second, and the expected pairs below read the same way.
    return [canDownloadInstrument(row, busyId), canRemoveInstrumentDownload(row, busyId, usesLocalAssets)];
  };
  expect(offers("installed", "downloaded")).toEqual([false, true]);
  expect(offers("installed", "downloaded", false, "Piano")).toEqual([true, false]);
  expect(offers("installing", "downloaded")).toEqual([true, false]);
  expect(offers("failed", "downloaded", true)).toEqual([true, true]);
  expect(offers("installed", "bundled")).toEqual([false, true]);
  // With local assets in use a bundled instrument can't be removed, while the downloaded one above
  // still can.
  expect(offers("installed", "bundled", true)).toEqual([false, false]);
});

it("names the tracks that play an instrument", () => {
  const state = { projectId: "p" };
  const unbind = appStorePort.bind({ getState: () => state, subscribe: () => () => {} } as never);
  const tracks = [
    { id: "1", name: "Keys", presetId: "Piano:bright" },
    { id: "2", name: "", instrumentId: "Piano" },
    { id: "3", name: "Pad", presetId: "Pianola:default" },
  ];
  setProjectReplica({
    entities: { tracks: new Map(tracks.map((track) => [track.id, track])) },
    lists: { tracksByProject: new Map([["p", ["2", "1", "3"]]]) },
  } as never);
  // Track 2 has no name, so its id stands in. The order is the project's own, and "Pianola"
  // doesn't count, because base ids are compared whole.
  expect(tracksUsingInstrument("Piano")).toEqual(["2", "Keys"]);
  unbind();
});
