/*
 * Runs openFresh against two imitated streams of one microphone and checks which of them is given
 * up and whether the recording stays whole. Fake time moves on in ticks: in each, the streams
 * write a piece from their own positions, and the ring is emptied into one long recording. The
 * callback for changes plays the card's part, swapping the rings when takeOver agrees.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { newSoundRing, type SoundRing, takeAll, writeSound } from "../live/soundRing.ts";
import { openFresh } from "./freshInput.ts";
import { takeOver } from "./sameSound.ts";

const TICK_MS = 100;
const TICK_FRAMES = 4800;
/** Before this, no other stream is opened. */
const QUIET_MS = 29_000;
/**
 * These 15 s follow 29 s of quiet and so reach 44 s. The longest comparison starts at 30 s and
 * gives up about 11 s later, and a second renewal would come too late to be seen.
 */
const TICKS = 150;

const NOISE_FRAMES = 30_011;
const NOISE_STEP = 12_345;
/** No two frames are the same, and each tells which one follows. */
const noise = (frame: number) => (frame * NOISE_STEP) % NOISE_FRAMES;
const tone = (frame: number) => Math.sin((frame % 48) * (Math.PI / 24));
const hum = (frame: number) => Math.sin(frame / 500) * Math.exp(-(frame % 24_000) / 20_000);
const silence = () => 0;

test.each([
  { name: "a new stream takes over from one that is held up, and the sound goes on unbroken", ended: ["first"] },
  { name: "a stream that is hardly held up stays", heldUpFrames: 100, ended: ["second"] },
  { name: "so does one with a tone in which no place can be told from another", sound: tone, ended: ["second"] },
  { name: "and one whose successor lies a part of a frame beside it", sound: hum, apart: 0.5, ended: ["second"] },
  { name: "and one whose successor was given up before it took over", isBusy: true, ended: ["second"] },
  { name: "a microphone that may be gone isn't opened again", sound: silence, ended: [] },
])("$name", async ({ heldUpFrames = 1500, sound = noise, isBusy = false, apart = 0, ended }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ring = newSoundRing();
  // The first stream lags behind this by the held-up frames, while the second starts right here. A
  // lead of 1500 is enough, but 100 is below the 1024 / 8 = 128 that openFresh wants.
  let now = heldUpFrames;
  const first = { at: 0, ring: ring as SoundRing | null };
  const second = { at: 0, ring: null as SoundRing | null };
  let shift: number | null = null;
  const disconnect = vi.fn();
  const close = await openFresh(ring, {
    canShare: true,
    inputFrames: 1024,
    async connect(place) {
      if (place === 1) second.at = now + apart;
      return {
        disconnect() {
          disconnect(place === 0 ? "first" : "second");
          (place === 0 ? first : second).ring = null;
        },
      };
    },
    tell(change) {
      if ("shift" in change) shift = change.shift;
      // A busy card hears of a shift only along with the final null, when the newer ring has been
      // claimed already, so that takeOver has to refuse.
      const isHeard = "newer" in change || !isBusy;
      if (isHeard && shift !== null && takeOver(ring, second.ring!, shift)) [first.ring, second.ring] = [null, ring];
      if (isHeard) shift = null;
      // The null isn't stored: after a takeover, this stream writes to the main ring and has to
      // keep it.
      if ("newer" in change && change.newer) second.ring = change.newer;
    },
  });
  await vi.advanceTimersByTimeAsync(QUIET_MS);
  const recorded: number[] = [];
  for (let tick = 0; tick < TICKS; tick++) {
    for (const stream of [first, second]) {
      const piece = Float32Array.from({ length: TICK_FRAMES }, (_, frame) => sound(stream.at + frame));
      if (stream.ring) writeSound(stream.ring, piece, piece, TICK_FRAMES);
      stream.at += TICK_FRAMES;
    }
    now += TICK_FRAMES;
    recorded.push(...takeAll(ring)[0]);
    await vi.advanceTimersByTimeAsync(TICK_MS);
  }
  // Has to come before close(), which disconnects whatever is still open.
  expect(disconnect.mock.calls.flat()).toEqual(ended);
  expect(recorded.length).toBeGreaterThanOrEqual(TICKS * TICK_FRAMES);
  // After 20,000 comes 32,345 - 30,011 = 2334, so a lost or doubled frame shows at once.
  const isNext = (sample: number, at: number) => at === 0 || sample === (recorded[at - 1] + NOISE_STEP) % NOISE_FRAMES;
  if (sound === noise) expect(recorded.every(isNext)).toBe(true);
  close();
});
