/*
 * Checks the pure rules that decide over a release: version order, database version, required
 * macOS, missing feeds and download percentages. None of them needs a running studio, so most
 * tests are tables of input and expected answer.
 */
import { expect, it } from "vitest";
import { compareVersions } from "./compareVersions.ts";
import { isManifestDbVersionSupported, requiredMacOSForUpdate } from "./releaseSupport.ts";
import { isMissingFeedError, normalizeDownloadProgress } from "./updateEvent.ts";

it("orders versions", () => {
  const versions = [
    "0.9.9",
    "1.2.0-9",
    "1.2.0-beta",
    "1.2.0-beta.2",
    "1.2.0-beta.10",
    "1.2.0-nightly.1",
    "1.2.0",
    "1.10.0",
  ];
  // Sorting a reversed copy makes the comparison do all the work. Numbered parts compare as
  // numbers, so beta.2 comes before beta.10.
  expect([...versions].reverse().sort(compareVersions)).toEqual(versions);
  expect(compareVersions("1.2.0+linux", "1.2.0")).toBe(0);
});

it.each([
  [undefined, true],
  [null, true],
  [19, false],
  [20, true],
  [20.5, false],
  [" 21 ", true],
  ["", false],
  ["new", false],
])("a release for the database version %j can follow a build for 20: %j", (dbVersion, isSupported) => {
  expect(isManifestDbVersionSupported(dbVersion, 20)).toBe(isSupported);
});

// Darwin 23 gives 23 - 9 = 14, and 25 gives 25 + 1 = 26. Below 20 there is no mapping, so the text
// of the release comes back as it is.
it.each([
  ["22.6.0", "23.0.0", "14"],
  ["22.6.0", "25.1", "26"],
  ["18.0.0", "19.6.0", "19.6.0"],
  ["22.6.0", "21.0.0", null],
  ["22.6.0", "22.6.1", "13"],
  ["22.6.0", "any", null],
])("Darwin %s is told for a release from %s on: macOS %s", (kernelVersion, minimumSystemVersion, macOS) => {
  const release = { version: "2.0.0", minimumSystemVersion };
  expect(requiredMacOSForUpdate(release, { platform: "darwin", kernelVersion })).toBe(macOS);
  expect(requiredMacOSForUpdate(release, { platform: "linux", kernelVersion })).toBeNull();
});

// Port 4040 contains 404, but not as a whole word, so it doesn't count.
it.each([
  ["HttpError: 404 Not Found", true],
  ["Access Denied", true],
  ["The update feed answered with the status 403.", true],
  ["connect ECONNREFUSED 127.0.0.1:4040", false],
  ["getaddrinfo ENOTFOUND updates.example", false],
])("%j means that a channel has no releases: %j", (message, isMissing) => {
  expect(isMissingFeedError(message)).toBe(isMissing);
});

// NaN falls back to the bytes: 300 of 200 is 150, cut to 100.
it.each([
  [{ percent: -1 }, 0],
  [{ transferred: 50, total: 200 }, 25],
  [{ percent: Number.NaN, transferred: 300, total: 200 }, 100],
  [{ transferred: 50, total: 0 }, 0],
  [{ total: 200 }, 0],
])("%j is a progress of %d percent", (progress, percent) => {
  expect(normalizeDownloadProgress(progress)).toEqual({ ...progress, percent });
});
