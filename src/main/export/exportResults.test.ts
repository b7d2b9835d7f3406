/*
 * Checks what the page is told when an export fails or can't be undone. Errors and blockers are
 * built by hand, some with a path in their own message, and the tests look at the fixed sentences
 * that come back. So no disk has to be full or locked for these cases.
 */
import { expect, it } from "vitest";
import { ExportDestinationError, ExportServiceError, ExportTransactionRecoveryError } from "./exportErrors.ts";
import { exportFailure, exportRecovery } from "./exportResults.ts";

/**
 * The path is there to be looked for: if a blocker's own message came through, the search for
 * "secret" below would find it.
 */
const blocker = (code: string) => ({ code, message: "/home/me/secret.wav" });

// Only a lone READINESS_ code brings its own sentence to the top. With two blockers the general
// one stands, though READINESS_MISSING is among them.
it.each([
  [["READINESS_REVISION_MISMATCH"], "Export readiness is stale for the requested project revision."],
  [["EMPTY_ARRANGEMENT"], "Export is blocked by readiness checks."],
  [["READINESS_MISSING", "UNKNOWN"], "Export is blocked by readiness checks."],
])("says why an export with %j is blocked, and no more", (codes, message) => {
  const failure = exportFailure("mix", "readiness_blocked", { blockers: codes.map(blocker) });
  expect(failure.message).toBe(message);
  expect(failure.blockers!.map(({ code }) => code)).toEqual(codes);
  expect(JSON.stringify(failure)).not.toContain("secret");
});

it.each([
  ["ENOSPC", /^The disk is full/],
  ["EACCES", /^The chosen folder can't be written to/],
  ["ENOENT", /^The chosen folder is no longer there/],
  ["ENAMETOOLONG", /^The name is too long/],
  ["EIO", /^The export could not be written\.$/],
])("says of the system's %s what the user can do about it", (code, message) => {
  // The code sits one level down, on the cause of the export's error, in the form Node gives a
  // failed file call.
  const cause = Object.assign(new Error(`${code}: /home/me/secret.wav`), { code, errno: -1 });
  const error = new ExportDestinationError("The export could not be staged.", "write_failed", cause);
  expect(exportFailure("mix", "write_failed", {}, error).message).toMatch(message);
});

// Here the cause has no code property, so the reason has to come from its text. ENOSPC now means
// the disk of the studio's own data, not the chosen folder, because the failure is render_failed.
it.each([
  ["ENOSPC: no space left on device, write", /^The disk that holds Corvane's own data is full/],
  ["EACCES: permission denied, open", /^The folder that holds Corvane's own data can't be written to/],
  ["ravo-encode failed (no_space): The disk is full.", /^The disk that holds Corvane's own data is full/],
  ["EIO: i/o error, write", /^The export could not be rendered\.$/],
])("says so when a render ends with a disk that takes nothing: %s", (cause, message) => {
  const error = new ExportServiceError("A stem could not be rendered", "render_failed", {}, new Error(cause));
  expect(exportFailure("stems", "render_failed", {}, error).message).toMatch(message);
});

// The ids with a dot, a space or 129 characters are dropped. The rest sort by character code: - is
// 45, 0 is 48, A is 65, _ is 95 and b is 98.
it("names missing sounds in a fixed order, if their ids may be shown", () => {
  const missingAssetIds = ["b", "_", "A", "0", "-", "a.b", "a b", "x".repeat(129)];
  expect(exportFailure("midi", "asset_failed", { missingAssetIds })).toEqual({
    status: "failure",
    kind: "midi",
    code: "asset_failed",
    message: "A required export asset could not be processed.",
    missingAssetIds: ["-", "0", "A", "_", "b"],
  });
});

it("tells the log, and the user, what an export has left behind", () => {
  const preservedOriginals = [{ fileName: "a.wav", keptAs: ".x/backup-0" }];
  const kept = "The original a.wav was kept as .x/backup-0 in the export folder.";
  const error = new ExportTransactionRecoveryError([{ fileName: "b.wav", byteLength: 1 }], {
    preservedOriginals,
    destinationsLeftInPlace: ["c", "d"],
  });
  // The error's message names each file for the log; the page's message stays general and gets the
  // names as fields.
  expect(error.message).toBe(`Export rollback was incomplete. ${kept} c, d was left in place.`);
  expect(new ExportTransactionRecoveryError([]).message).toBe(
    "Export rollback was incomplete. It may require recovery.",
  );
  const destination = { kind: "directory", displayName: "Songs" } as const;
  expect(exportRecovery("stems", destination, error)).toEqual({
    status: "partial",
    kind: "stems",
    code: "rollback_incomplete",
    message: "Export rollback was incomplete and may require recovery.",
    destination,
    files: [{ fileName: "b.wav", byteLength: 1 }],
    recovery: { preservedOriginals, destinationsLeftInPlace: ["c", "d"] },
  });
});
