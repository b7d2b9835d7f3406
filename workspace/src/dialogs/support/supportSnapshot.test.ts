/*
 * Checks the limits of what a support report carries: how a snapshot gives up fields until it fits
 * into 64 KiB, which details of the sound get through, and how a project's file is named. The
 * builders are called directly with plain facts, without a page or a bridge. The size test varies
 * nothing but conflictReason in FACTS, so the length of that text alone decides what is dropped.
 */
import { expect, test } from "vitest";
import { buildAudioSection } from "./audioSection.ts";
import { normalizeBundleName } from "./supportAttachments.ts";
import { buildSupportSnapshot, type SupportFacts } from "./supportSnapshot.ts";

const LIMIT = 64 * 1024;
const FACTS: SupportFacts = {
  projectId: "p1",
  projectName: "Song",
  trackId: null,
  chatId: "c1",
  url: "http://app",
  userAgent: "Browser",
  runtimeInfo: { version: "1.2.3", os: undefined },
  audioHealth: { tone: "ok", title: "Fine", detail: "All is well." },
  engineDiagnostics: null,
  syncStatus: "synced",
  pendingCount: 0,
  conflictReason: null,
  lifecycle: "local_only",
  outbox: Array.from({ length: 25 }, (_, index) => ({ clientOpId: `${index}`, state: "pending", attemptCount: 0 })),
  correlation: null,
  capturedAt: new Date(0),
};

/**
 * Counts UTF-8 bytes, as the builder does.
 */
const sizeOf = (snapshot: object) => new TextEncoder().encode(JSON.stringify(snapshot)).length;

test("a snapshot that is too large loses what is named first, and no more than it must", () => {
  const whole = buildSupportSnapshot(FACTS);
  expect(whole).toMatchObject({
    app: { version: "1.2.3" },
    correlation: { chatId: "c1" },
    capturedAt: "1970-01-01T00:00:00.000Z",
  });
  // FACTS has 25 entries, of which 20 are kept; an entry without an error says null.
  expect([whole.sync.outbox.length, whole.sync.outbox[0]?.lastError]).toEqual([20, null]);
  // "ä" takes two bytes.
  const withReason = (bytes: number) => "ä".repeat(Math.floor(bytes / 2)) + "a".repeat(bytes % 2);
  // What is left of the limit once everything but the reason is in. Neither letter is escaped in
  // JSON, so a reason of this many bytes fills the 64 KiB exactly.
  const room = LIMIT - sizeOf({ ...whole, sync: { ...whole.sync, conflictReason: "" } });
  const build = (bytes: number) => buildSupportSnapshot({ ...FACTS, conflictReason: withReason(bytes) });
  expect([sizeOf(build(room)), build(room).session.url]).toEqual([LIMIT, "http://app"]);
  expect(build(room + 1).session).toMatchObject({ url: null, userAgent: "Browser" });

  // The short texts free far fewer than 1300 bytes, while the 20 outbox entries take over 1400. So
  // the last reducer is needed, and it is enough.
  const least = build(room + 1300);
  expect(least).toMatchObject({
    session: { url: null, userAgent: null, projectName: null, projectId: "p1" },
    audio: { healthDetail: null, healthTitle: null, deviceName: null, healthTone: "ok" },
    sync: { outbox: [] },
  });
  // No reducer touches conflictReason, so a reason as large as the whole limit can't be made to
  // fit.
  expect(() => build(LIMIT)).toThrow("Support snapshot exceeds maximum size");
});

test("the state of the sound names no files, and only numbers that are some", () => {
  const detailOf = (detail: string, tone: "ok" | "error" = "ok") =>
    buildAudioSection({ tone, title: "", detail }, null).healthDetail;
  // The longest detail that passes whole. One character more is cut to 239 and an ellipsis, which
  // makes 240 again.
  const long = "x".repeat(240);
  const details = ["  Fine ", " ", "see /tmp/a", "c:kick.wav", long, `${long}x`].map((detail) => detailOf(detail));
  expect(details).toEqual(["Fine", null, null, null, long, `${"x".repeat(239)}…`]);
  // With the tone "error" even a harmless detail is left out.
  expect(detailOf("Fine", "error")).toBeNull();

  const diagnostics = { engineReady: true, deviceName: " Desk ", sampleRate: Number.NaN, bufferFrames: 256 };
  const withError = {
    ...diagnostics,
    deviceName: "C:\\desk",
    lastError: { code: "lost", message: "", recoverable: true },
  };
  const section = (given: object) => buildAudioSection({ tone: "ok", title: "", detail: "Fine" }, given as never);
  expect(section(diagnostics)).toMatchObject({
    deviceName: " Desk ",
    sampleRate: null,
    bufferFrames: 256,
    deviceOpen: null,
  });
  // A name that looks like a path is dropped. With a lastError the detail goes too, though "Fine"
  // passes without one.
  expect(section(withError)).toMatchObject({ deviceName: null, healthDetail: null, lastErrorCode: "lost" });
});

test("a project's file is named so that the studio opens it", () => {
  const cases = { " ": "project.corbundle", "a\\b/Song": "Song.corbundle", "Song.RAVOBUNDLE": "Song.RAVOBUNDLE" };
  for (const [given, name] of Object.entries(cases)) expect(normalizeBundleName(given)).toBe(name);
});
