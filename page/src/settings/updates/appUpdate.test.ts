/*
 * Checks the update's state changes and wording with plain values, without a bridge or React. The
 * table replays events from `NO_UPDATE` and compares both labels, while the other tests follow the
 * pending version and the channel descriptions.
 */
import { expect, test } from "vitest";
import {
  applyUpdateEvent,
  describeUpdateChannel,
  NO_UPDATE,
  type ReceivedUpdateEvent,
  updateButtonLabel,
  updateStatusLabel,
} from "./appUpdate.ts";

const found = { version: "2.1.0" };

// A row holds the expected status text, the expected button label and then the events in order.
// "PAUSED" is not a known status, so it counts as idle and its version 2.1.0 is dropped.
test.each<[string, string, ...ReceivedUpdateEvent[]]>([
  ["Updates download in the background.", "Check for updates", {}],
  ["Updates download in the background.", "Check for updates", { status: "PAUSED", info: found }],
  ["Checking for updates…", "Checking…", { status: "CHECKING" }],
  ["Update available (v2.1.0). Downloading…", "Downloading…", { status: "AVAILABLE", info: found }],
  ["Update available. Downloading…", "Downloading…", { status: "AVAILABLE" }],
  [
    "Version 2.1.0 is ready. It installs when you quit or restart.",
    "Restart to update",
    { status: "READY", info: found },
  ],
  ["An update is ready. It installs when you quit or restart.", "Restart to update", { status: "READY" }],
  ["Update check failed.", "Check for updates", { status: "ERROR" }],
  ["The disk is full.", "Check for updates", { status: "ERROR", error: "The disk is full" }],
  [
    "Version 2.1.0 needs macOS a newer version or later. Update macOS to install it.",
    "Check for updates",
    { status: "UNSUPPORTED_OS", info: found },
  ],
  [
    "The next update needs macOS 15 or later. Update macOS to install it.",
    "Check for updates",
    { status: "UNSUPPORTED_OS", minimumMacOS: "15" },
  ],
])("says “%s”", (status, button, ...events) => {
  // The flags are not part of what events change, so they are fixed here. With `canInstall` true,
  // the idle rows expect the text about background downloads.
  const update = {
    ...events.reduce(applyUpdateEvent, NO_UPDATE),
    restarting: false,
    canInstall: true,
    noUpdatesFound: false,
  };
  expect([updateStatusLabel(update), updateButtonLabel(update)]).toEqual([status, button]);
});

test("remembers the version while it is loaded, and no longer", () => {
  // The second event names no version, so "2.1.0" can only come from the state before it.
  const loading = [{ status: "AVAILABLE", info: found }, { status: "DOWNLOADING" }].reduce(applyUpdateEvent, NO_UPDATE);
  expect(loading.pendingVersion).toBe("2.1.0");
  expect(applyUpdateEvent(loading, { status: "IDLE" }).pendingVersion).toBeNull();
});

test("says when one leaves the nightly builds", () => {
  const ready = { status: "READY", pendingVersion: "1.4.1", canInstall: true } as const;
  // Nothing is waiting, so the running 1.4.0-rc.2 decides, and the part before its hyphen gives
  // 1.4.0.
  expect(describeUpdateChannel("stable", { ...NO_UPDATE, canInstall: true }, "1.4.0-rc.2")).toBe(
    "You'll stay on 1.4.0-rc.2 and move to stable when 1.4.0 is released.",
  );
  // The waiting 1.4.1 outranks the running prerelease, and without a hyphen it counts as stable.
  expect(describeUpdateChannel("stable", ready, "1.4.0-rc.2")).toBe("You'll get stable releases only.");
  // Nothing of what is chosen here reaches it.
  expect(describeUpdateChannel("nightly", { ...NO_UPDATE, canInstall: false }, "1.4.0")).toMatch(
    /only be told.*package decides/,
  );
});
