/*
 * Checks the listening cache against a real temporary directory, and beside it the MP3 trimming
 * and the naming of listening failures. The cache tests start from openCache, which commits copies
 * through commitListeningCopy and sets their times by hand, so that their age doesn't hang on how
 * fast the test runs. The MP3 test builds its frames byte by byte and needs no audio engine.
 */
import { readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { AudioSidecarError } from "@corvane/agent";
import { expect, it } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { testId } from "../localProject/testing/projects.ts";
import { listeningFailureOf } from "./chatAttachmentListening.ts";
import {
  commitListeningCopy,
  enforceListeningCacheCap,
  readListeningCopy,
  removeListeningCacheFiles,
} from "./listeningCache.ts";
import { trimMp3ToSeconds } from "./mp3Frames.ts";

const HASH = "a".repeat(64);

/**
 * Each number gives both the asset's id and its time of last use in seconds, so a lower number is
 * an older copy.
 */
async function openCache(...numbers: number[]) {
  const cacheDir = temporaryDirectory();
  for (const number of numbers) {
    // The commit renames this file away, so the name is free again for the next copy.
    const finished = join(cacheDir, "finished");
    writeFileSync(finished, "x".repeat(1000));
    const copied = { contentHash: HASH, sentSeconds: 1, totalSeconds: 2 };
    const { mp3Path } = await commitListeningCopy(cacheDir, testId(number), finished, copied);
    // Both files are set, as a copy's age is the later of its two times. A meta file left at the
    // present would make each copy look new.
    for (const path of [mp3Path, mp3Path.replace("mp3", "json")]) utimesSync(path, number, number);
  }
  const cachedIds = () => [...new Set(readdirSync(cacheDir).map((name) => name.split(".")[0]))];
  return { cacheDir, cachedIds };
}

it("drops the copies that were used longest ago, but none that is needed", async () => {
  const { cacheDir, cachedIds } = await openCache(1, 2, 3, 4);
  // Larger than the whole cap, yet it has no asset id for a name, so it is neither counted nor
  // removed.
  writeFileSync(join(cacheDir, "notes.txt"), "x".repeat(10_000));
  await readListeningCopy(cacheDir, testId(2), HASH, new Date());
  // A copy takes 1130 bytes, 1000 of sound and 130 of meta, so four take 4520. Oldest first they
  // now stand 1, 3, 4, 2, since the read renewed 2. 1 is kept by its id, and removing 3 and 4
  // leaves 2260, which fits, so 2 stays.
  await enforceListeningCacheCap(cacheDir, 2500, new Set([testId(1)]));
  expect(cachedIds()).toEqual([testId(1), testId(2), "notes"]);
  await removeListeningCacheFiles(cacheDir, "notes");
  // File names hold the id in lower case, so the removal has to find them from an id in capitals
  // too.
  await removeListeningCacheFiles(cacheDir, testId(1).toUpperCase());
  expect(cachedIds()).toEqual([testId(2), "notes"]);
});

it("takes no copy that was made of another file, otherwise, or only in part", async () => {
  const { cacheDir } = await openCache(1);
  const read = (contentHash = HASH) => readListeningCopy(cacheDir, testId(1), contentHash, new Date());
  expect((await read())?.meta).toEqual({ profile: "v1", contentHash: HASH, sentSeconds: 1, totalSeconds: 2 });
  expect(await read("b".repeat(64))).toBeNull();
  // One field is wrong at a time: another profile, nothing sent, and a total shorter than the 1
  // second sent.
  for (const change of [{ profile: "v0" }, { sentSeconds: 0 }, { totalSeconds: 0.5 }]) {
    const meta = { profile: "v1", contentHash: HASH, sentSeconds: 1, totalSeconds: 2, ...change };
    writeFileSync(join(cacheDir, `${testId(1)}.v1.json`), JSON.stringify(meta));
    expect(await read()).toBeNull();
  }
});

it("cuts an MP3 between frames, without what stands before the sound", () => {
  const frame = (rates: number, length: number, text = "") => {
    const bytes = Buffer.alloc(length);
    bytes.set([0xff, 0xfb, rates]);
    bytes.write(text, 36);
    return bytes;
  };
  const tag = Buffer.from([0x49, 0x44, 0x33, 4, 0, 0, 0, 0, 0, 5, 1, 2, 3, 4, 5]);
  const sound = Array.from({ length: 600 }, () => frame(0x54, 192));
  // The sound starts at byte 207: 15 bytes of tag and one 192-byte frame marked Xing come before
  // it.
  const file = new Uint8Array(Buffer.concat([tag, frame(0x54, 192, "Xing"), ...sound, frame(0x50, 208)]));
  // A frame lasts 0.024 seconds, so 416 frames give 9.984 and a 417th would pass 10.
  expect(trimMp3ToSeconds(file, 10)).toEqual({ bytes: file.slice(207, 207 + 416 * 192), seconds: 9.984 });
  // Even a limit shorter than a frame yields one whole frame.
  expect(trimMp3ToSeconds(file, 0.001).seconds).toBe(0.024);
  // It ends where the sample rate changes.
  expect(trimMp3ToSeconds(file, 600).seconds).toBe(14.4);
  expect(() => trimMp3ToSeconds(new Uint8Array(100), 1)).toThrow("The listening MP3 has no audio frames");
});

it("tells a missing audio engine and a lack of time from a sound that can't be read", () => {
  const reasonOf = (error: Error, isTimedOut = false) => listeningFailureOf(error, isTimedOut);
  const hostError = (code: string) => new AudioSidecarError(code, code);
  expect(reasonOf(hostError("sidecar_exited"))).toMatchObject({ reason: "host_unavailable" });
  expect(reasonOf(hostError("timeout"))).toMatchObject({ reason: "timeout" });
  // The cancelling follows from the time running out, so the flag outweighs the error's own code.
  expect(reasonOf(hostError("canceled"), true)).toMatchObject({ reason: "timeout" });
  expect(reasonOf(hostError("undecodable"))).toMatchObject({ reason: "undecodable" });
});
