import { expect, onTestFinished, test, vi } from "vitest";
import { newSoundRing, type SoundRing, takeAll, writeSound } from "../live/soundRing.ts";
import { openFresh } from "./freshInput.ts";
import { takeOver } from "./sameSound.ts";

const TICK_MS = 100;
const TICK_FRAMES = 4800;

const NOISE_FRAMES = 30_011;
const NOISE_STEP = 12_345;
/** No two frames are the same, and each tells which one follows. */
const noise = (frame: number) => (frame * NOISE_STEP) % NOISE_FRAMES;
const tone = (frame: number) => Math.sin((frame % 48) * (Math.PI / 24));
const silence = () => 0;

test.each([
  { name: "a new stream takes over from one that is held up, and the sound goes on unbroken", ended: ["first"] },
  { name: "a stream that is hardly held up stays", heldUpFrames: 200, ended: ["second"] },
  { name: "so does one with a tone in which no place can be told from another", sound: tone, ended: ["second"] },
  { name: "a microphone that may be gone isn't opened again", sound: silence, ended: [] },
])("$name", async ({ heldUpFrames = 1500, sound = noise, ended }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ring = newSoundRing();
  let now = heldUpFrames;
  const first = { at: 0, ring: ring as SoundRing | null };
  const second = { at: 0, ring: null as SoundRing | null };
  const disconnect = vi.fn();
  const close = await openFresh(ring, {
    canShare: true,
    inputFrames: 1024,
    async connect(place) {
      if (place === 1) second.at = now;
      return { disconnect: () => disconnect(place === 0 ? "first" : "second") };
    },
    tell(change) {
      if ("newer" in change && change.newer) second.ring = change.newer;
      if ("shift" in change && takeOver(ring, second.ring!, change.shift)) [first.ring, second.ring] = [null, ring];
    },
  });
  const recorded: number[] = [];
  for (let ms = 0; ms < 24_000; ms += TICK_MS) {
    for (const stream of [first, second]) {
      const piece = Float32Array.from({ length: TICK_FRAMES }, (_, frame) => sound(stream.at + frame));
      if (stream.ring) writeSound(stream.ring, piece, piece, TICK_FRAMES);
      stream.at += TICK_FRAMES;
    }
    now += TICK_FRAMES;
    recorded.push(...takeAll(ring)[0]);
    await vi.advanceTimersByTimeAsync(TICK_MS);
  }
  expect(disconnect.mock.calls.flat()).toEqual(ended);
  const isNext = (sample: number, at: number) => at === 0 || sample === (recorded[at - 1] + NOISE_STEP) % NOISE_FRAMES;
  if (sound === noise) expect(recorded.every(isNext)).toBe(true);
  close();
});
