/*
 * These tests check the texts a user reads after an export: the message runMediaExport makes of a
 * desktop reply, the explanation of an incomplete rollback, and the peak figure in the notice
 * about written files. messageFor stubs the global desktop bridge with a fixed failure, so each
 * reply goes through the real client code. The stub is removed after each test.
 */
import type { MediaExportRequest, MediaExportResult } from "@corvane/agent";
import { afterEach, expect, it, vi } from "vitest";
import { exportFileNotice } from "./exportFileNotice.ts";
import { explainExportRecovery, parseExportRecovery } from "./exportRecovery.ts";
import { runMediaExport } from "./mediaExportClient.ts";

afterEach(() => vi.unstubAllGlobals());

const request = { action: "export_mix", projectId: "song" } as MediaExportRequest;
async function messageFor(reply: object) {
  // The cast lets a case send what the type forbids, such as an unknown code or no message at all.
  const runWithChooser = async () => ({ status: "failure", ...reply }) as MediaExportResult;
  vi.stubGlobal("corvaneDesktop", { mediaExport: { runWithChooser } });
  const outcome = await runMediaExport(request);
  // An outcome that isn't a failure gives false, which can't equal the expected pair.
  return outcome.status === "failure" && [outcome.code, outcome.message];
}

it("lets the user read what was written for them, and nothing else", async () => {
  const rendered = { code: "render_failed", message: "The export could not be rendered." };
  expect(await messageFor(rendered)).toEqual(["render_failed", rendered.message]);
  const busy = ["render_failed", expect.stringContaining("monitor activity to be stopped")];
  // The engine's marker is looked for in the raw text, before paths are, so "/tmp/x" doesn't turn
  // this into the general message.
  expect(await messageFor({ ...rendered, message: "Error in /tmp/x: LIVE_PLAYBACK_ACTIVE" })).toEqual(busy);
  const elsewhere = { code: "readiness_blocked", message: "Export readiness belongs to a different project." };
  expect(await messageFor(elsewhere)).toEqual([elsewhere.code, expect.stringMatching(/^Another project was opened/)]);
  const gone = { code: "readiness_blocked", message: "spawn /home/me/studio/ravo-audio-host EACCES" };
  expect(await messageFor(gone)).toEqual([gone.code, expect.stringMatching(/^The audio engine isn't running/)]);
  const path = { code: "write_failed", message: "EACCES: /home/me/song.wav" };
  expect(await messageFor(path)).toEqual(["write_failed", "Media operation failed"]);
  // "Stack" names no path, but its code is unknown: the code becomes write_failed and the text is
  // withheld.
  expect(await messageFor({ code: "new_code", message: "Stack" })).toEqual(["write_failed", "Media operation failed"]);
  vi.stubGlobal("corvaneDesktop", undefined);
  expect(await runMediaExport(request)).toMatchObject({ kind: "mix", code: "unavailable" });
});

it("tells where an export that couldn't be undone has left the originals", async () => {
  const recovery = {
    preservedOriginals: [{ fileName: "a.wav", keptAs: ".kept/a.wav" }],
    destinationsLeftInPlace: ["b.wav", "c.wav"],
  };
  const text =
    "The export couldn't be fully undone. Your original a.wav was kept as .kept/a.wav, in a hidden folder next to it. Rename it back to a.wav to restore it. b.wav, c.wav were left in place because Corvane couldn't confirm they were written by this export.";
  expect(await messageFor({ code: "rollback_incomplete", recovery })).toEqual(["rollback_incomplete", text]);
  // Each case spoils one list and keeps the other valid, so a single bad entry must be enough to
  // refuse the whole recovery. A slash is refused in fileName, though keptAs may have one, as
  // ".kept/a.wav" shows.
  const refused = [
    ...["/etc/x", "../x", "a//b", "C:x", "a\\b", " ", ""].map((name) => ({
      ...recovery,
      destinationsLeftInPlace: [name],
    })),
    { ...recovery, destinationsLeftInPlace: Array(64).fill("x") },
    { ...recovery, preservedOriginals: [{ fileName: "a/b", keptAs: "c" }] },
  ];
  for (const each of refused) expect(parseExportRecovery(each)).toBeUndefined();
  expect(explainExportRecovery(undefined)).toBe("Export rollback was incomplete and may require recovery.");
});

it("rounds peaks before it gives them a sign", () => {
  const peakOf = (peakDbfs: number) =>
    exportFileNotice([{ fileName: "a", levels: { peakDbfs, clippedSamples: 1 } }])?.detail.match(
      /reach (.*) \(1 sample\)/,
    )?.[1];
  // The sign has to come from the rounded value: 0.04 would otherwise read "+0.0 dB" and -0.04
  // "-0.0 dB".
  expect([1.25, 0.04, -0.04].map(peakOf)).toEqual(["+1.3 dB", "0.0 dB", "0.0 dB"]);
});
