/*
 * Fires random transport commands at the real bridge and compares the outcome with a simple model
 * of what was asked last. Each of twelve rounds draws its moves and pauses from its own seed,
 * notes the expected state in "wanted" as it sends, then checks the store, the player and the host
 * in turn. The rounds share one page, so settings carry over.
 */
import { transportStore } from "@corvane/playback/host";
import { expect, it, vi } from "vitest";
import {
  runTransportCommand,
  stopTransportPlayback,
  type TransportCommand,
  type TransportCommandResult,
} from "./index.ts";
import { openTransport } from "./testing/openSong.ts";

const state = () => transportStore.getState();
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** The same numbers for the same seed, from 0 to 1. */
function randomNumbers(seed: number): () => number {
  let current = seed;
  return () => {
    // The seed must not be 0, which would stay 0 for ever. The modulus is prime, so results lie
    // strictly between 0 and 1.
    current = (current * 48271) % 2147483647;
    return current / 2147483647;
  };
}

it("always ends where the last commands say, in any order and speed", { timeout: 120_000 }, async () => {
  const { player, host } = openTransport();
  for (let seed = 1; seed <= 12; seed += 1) {
    const random = randomNumbers(seed * 7919);
    // Both ends are included: a random 0.178 makes whole(5, 25) floor(5 + 3.738), which is 8.
    const whole = (from: number, to: number) => Math.floor(from + random() * (to - from + 1));
    const wanted = {
      isPlaying: false,
      metronomeEnabled: false,
      tempo: 120,
      isLooping: false,
      loopStart: 0,
      loopEnd: 16,
    };
    // Replaces the defaults above with what the previous round left behind.
    Object.assign(wanted, { ...state(), isPlaying: false });
    const sent: string[] = [];
    const results: Promise<TransportCommandResult>[] = [];
    const send = (command: TransportCommand, change: Partial<typeof wanted> = {}) => {
      Object.assign(wanted, change);
      sent.push(JSON.stringify(command));
      results.push(runTransportCommand(command));
    };
    const moves: (() => void)[] = [
      () => send({ action: "play", runCountIn: random() < 0.3 }, { isPlaying: true }),
      () => send({ action: "play" }, { isPlaying: true }),
      () => send({ action: "stop" }, { isPlaying: false }),
      () => send({ action: "cancel" }, { isPlaying: false }),
      () => send({ action: "seek", positionBeats: whole(0, 40) }),
      () => {
        const loopStart = whole(0, 20);
        const [loopEnd, isLooping] = [loopStart + whole(4, 12), random() < 0.6];
        const loop = { startBeats: loopStart, endBeats: loopEnd, enabled: isLooping };
        send({ action: "loop", ...loop }, { loopStart, loopEnd, isLooping });
      },
      () => {
        const tempo = whole(200, 300);
        send({ action: "tempo", tempo }, { tempo });
      },
      () => {
        const enabled = random() < 0.5;
        send({ action: "metronome", enabled }, { metronomeEnabled: enabled });
      },
      () => send({ action: "refresh", notesByTrack: {} }),
    ];
    for (let count = whole(5, 25); count > 0; count -= 1) {
      moves[whole(0, moves.length - 1)]!();
      // Four in ten moves are followed at once by the next, so commands also meet others that are
      // still under way.
      if (random() < 0.6) await sleep(random() < 0.2 ? whole(50, 400) : whole(0, 15));
    }
    // Makes the final position known, whatever was sought before.
    send({ action: "seek", positionBeats: 22 });
    const outcome = await Promise.race([Promise.all(results), sleep(15_000).then(() => null)]);
    const story = `seed ${seed}: ${sent.join(" ")}`;
    const codes = new Set(outcome?.map(({ error }) => error?.code ?? "done") ?? ["hangs"]);
    // Reads backwards: every code that occurred must be one of these two. A hang or any other
    // error fails here.
    expect(["done", "CANCELLED"], story).toEqual(expect.arrayContaining([...codes]));

    const { isPlaying, metronomeEnabled, tempo, isLooping, loopStart, loopEnd } = state();
    const { isPlaying: shallPlay, metronomeEnabled: shallClick, ...settings } = wanted;
    expect({ isPlaying, metronomeEnabled }, story).toEqual({ isPlaying: shallPlay, metronomeEnabled: shallClick });
    expect(settings, story).toMatchObject({ tempo, isLooping, loopStart, loopEnd });
    expect(player.isPlaying, story).toBe(isPlaying);
    expect(player.transport.tempo, story).toBe(tempo);
    // Commands that nobody waits for are still on their way to the host.
    await vi.waitFor(() => {
      // A host that was never told anything counts as not playing.
      expect(host().last("set_transport")?.playing ?? false, story).toBe(isPlaying);
      if (!isPlaying) return;
      // A loop from 4 to 10 ends before 22, so play begins at 4; one from 18 to 26 contains 22, so
      // it stays.
      const target = isLooping && (loopEnd <= 22 || loopStart > 22) ? loopStart : 22;
      expect(host().last("set_transport")?.positionBeats, story).toBe(target);
      const region = { enabled: isLooping, startBeats: loopStart, endBeats: loopEnd };
      expect(host().last("set_loop_region"), story).toMatchObject(region);
    });
    // The next round expects to begin stopped.
    await stopTransportPlayback();
  }
});
