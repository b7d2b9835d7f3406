/*
 * Exercises the preview player against a fake host under fake timers, so that delays, retries and
 * status polls can be checked to the millisecond. A helper builds a player around a mock client
 * that logs the commands it takes, and each player test drives it with select, toggle or stop
 * before comparing the visible state and the log. The last test checks the conversions of volume
 * and meter by themselves.
 */
import { EdgeError } from "@corvane/agent";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createFilePreviewPlayer,
  type FilePreviewTarget,
  type PreviewHostStatus,
} from "./preview/filePreviewPlayer.ts";
import { formatPreviewGainDb, previewGainFromDb } from "./preview/previewGain.ts";
import { parsePreviewTimeSignature } from "./preview/previewTiming.ts";
import { midiFile } from "./testing/files.ts";

// The player takes Date.now when it is created, so the clock must be faked before a test calls
// openPlayer. Otherwise its time limits would run on real time while its timers stood still.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const file = (key: string, kind: FilePreviewTarget["kind"] = "audio"): FilePreviewTarget => {
  return { key, rootId: "root", relPath: key, kind };
};
const failure = (code: string) => new EdgeError({ code, message: "" });

/**
 * The log holds gains, starts and stops in the order they were sent; loads are counted on the mock
 * instead. push returns the new length, so the "> 0" makes those commands answer true, as a host
 * that took them.
 */
function openPlayer({ midi = midiFile(60) as Uint8Array, transportPlaying = false } = {}) {
  const sent: string[] = [];
  const host: { status: PreviewHostStatus | null } = { status: null };
  const client = {
    load: vi.fn(async (_: FilePreviewTarget, previewId: string): Promise<unknown> => previewId),
    startAudio: vi.fn(async (id: string, { startId, quantize }: { startId?: number; quantize: string }) => {
      sent.push(`start ${id} ${startId} ${quantize}`);
      return true;
    }),
    startMidi: vi.fn(async (notes: readonly unknown[]) => {
      sent.push(`start ${notes.length} notes`);
      return true;
    }),
    stop: vi.fn(async () => sent.push("stop") > 0),
    setGain: vi.fn(async (gain: number) => sent.push(`gain ${gain}`) > 0),
  };
  const player = createFilePreviewPlayer({
    client,
    readMidi: async () => midi,
    timing: () => ({ tempo: 120, timeSignature: { numerator: 4, denominator: 4 }, transportPlaying }),
    options: () => ({ loop: false, gain: 0.5 }),
    hostStatus: () => host.status,
  });
  // The error takes the place of the state, and a null key is filtered out: a failed file reads "a
  // not_found", a player at rest just "idle".
  const shows = () => {
    const { playingKey, state, error } = player.getSnapshot();
    return [playingKey, error ?? state].filter(Boolean).join(" ");
  };
  return { player, client, sent, host, shows };
}

test("plays the last of the files that were passed, and stops for what has no sound", async () => {
  const { player, client, sent, shows } = openPlayer({ transportPlaying: true });
  // Each select comes 40 ms after the last and clears its 80 ms timer, so only "e" lives long
  // enough to be loaded. Ids are given out when loading begins, which is why "e" gets fb-1.
  for (const key of ["a", "b", "c", "d", "e"]) {
    player.select(file(key), true);
    await vi.advanceTimersByTimeAsync(40);
  }
  await vi.advanceTimersByTimeAsync(80);
  expect(client.load.mock.calls.map(([{ key }]) => key)).toEqual(["e"]);
  expect(shows()).toBe("e playing");
  player.select(null, true);
  expect([shows(), sent]).toEqual(["idle", ["gain 0.5", "start fb-1 1 next_bar", "stop"]]);
  // Without auto-preview a selection starts nothing, however long one waits.
  player.select(file("a"), false);
  await vi.advanceTimersByTimeAsync(500);
  expect(shows()).toBe("idle");
});

test("a start that was overtaken changes nothing", async () => {
  const { player, client, sent, shows } = openPlayer();
  const slow = Promise.withResolvers<unknown>();
  client.load.mockReturnValueOnce(slow.promise);
  player.toggle(file("slow"));
  player.toggle(file("quick"));
  await vi.advanceTimersByTimeAsync(1);
  // The late failure belongs to an older generation and must not replace "quick playing" with an
  // error. "slow" had taken the id fb-1 but no start number, hence fb-2 with start 1.
  slow.reject(failure("undecodable"));
  await vi.advanceTimersByTimeAsync(1);
  expect([shows(), sent]).toEqual(["quick playing", ["gain 0.5", "start fb-2 1 now"]]);

  // Stopped while the host has not yet answered: the stop must follow the start.
  const taken = Promise.withResolvers<boolean>();
  client.startAudio.mockReturnValueOnce(taken.promise);
  player.toggle(file("slow"));
  await vi.advanceTimersByTimeAsync(1);
  // The state is still "loading" here, but the start was marked as sent before its answer came, so
  // the stop goes out.
  player.stop();
  taken.resolve(true);
  await vi.advanceTimersByTimeAsync(1);
  expect([shows(), sent.at(-1)]).toEqual(["idle", "stop"]);
});

test("waits for a host that is busy, but not for long", async () => {
  const { player, client, shows } = openPlayer();
  // Loads run at 0, 250, 500 and 750 ms; the fourth succeeds, just after the check at 749.
  for (const _ of [1, 2, 3]) client.load.mockRejectedValueOnce(failure("preview_busy"));
  player.toggle(file("a"));
  await vi.advanceTimersByTimeAsync(749);
  expect(shows()).toBe("a loading");
  await vi.advanceTimersByTimeAsync(1);
  expect(shows()).toBe("a playing");
  client.load.mockRejectedValue(failure("preview_busy"));
  player.toggle(file("b"));
  // Attempts at 0, 250 and so on up to 2750 ms make 12, on top of the 4 for "a". A further wait
  // would reach the limit of 3000.
  await vi.advanceTimersByTimeAsync(3000);
  expect([shows(), client.load.mock.calls.length]).toEqual(["b unavailable", 4 + 12]);
});

test("tells what is wrong with a file", async () => {
  const { player, client, shows } = openPlayer({ midi: midiFile() });
  player.toggle(file("silent.mid", "midi"));
  await vi.waitFor(() => expect(shows()).toBe("silent.mid empty"));
  client.load.mockRejectedValueOnce(failure("path_escape"));
  player.toggle(file("a"));
  await vi.waitFor(() => expect(shows()).toBe("a not_found"));
  client.startAudio.mockResolvedValueOnce(false);
  // A file in error is not active, so toggling it again makes a new attempt instead of a stop.
  player.toggle(file("a"));
  await vi.waitFor(() => expect(shows()).toBe("a unavailable"));
  const broken = openPlayer({ midi: Uint8Array.of(1, 2, 3) });
  broken.player.toggle(file("b.mid", "midi"));
  await vi.waitFor(() => expect(broken.shows()).toBe("b.mid undecodable"));
});

test("hears from the host that a preview has ended or was replaced", async () => {
  const { player, host, sent, shows } = openPlayer();
  // The host has ended a preview of that number before this page was there.
  host.status = { startId: 1, state: "idle" };
  // Number 1 is skipped because the host still reports it as idle; taking it would end the new
  // preview at the first poll.
  player.toggle(file("a"));
  await vi.advanceTimersByTimeAsync(1900);
  expect([shows(), sent[1]]).toEqual(["a playing", "start fb-1 2 now"]);
  host.status = { startId: 2, state: "playing" };
  await vi.advanceTimersByTimeAsync(5000);
  expect(shows()).toBe("a playing");
  host.status = { startId: 2, state: "idle" };
  await vi.advanceTimersByTimeAsync(100);
  expect(shows()).toBe("idle");
  // This start gets number 3 while the host keeps reporting 2. That is tolerated up to 2000 ms,
  // and the poll at 2100 gives up.
  player.toggle(file("a"));
  await vi.advanceTimersByTimeAsync(2200);
  expect(shows()).toBe("idle");
});

test("volume and meter", () => {
  // -40 dB gives exactly 0 where the formula alone would give 0.010, and 20 dB is held to 6 dB,
  // which is 1.995.
  expect([-40, -6, 0, 20].map((db) => previewGainFromDb(db).toFixed(3))).toEqual(["0.000", "0.501", "1.000", "1.995"]);
  expect([-40, -6, -0.4, 3.4].map(formatPreviewGainDb)).toEqual(["-∞", "-6", "0", "+3"]);
  // A zero part, a missing part and a third part each fall back to 4/4.
  expect(["7/8", "0/4", "3", "4/4/4"].map((text) => Object.values(parsePreviewTimeSignature(text)).join("/"))).toEqual([
    ...["7/8", "4/4", "4/4", "4/4"],
  ]);
});
