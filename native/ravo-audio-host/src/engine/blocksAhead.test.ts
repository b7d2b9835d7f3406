/*
 * Checks that rendering each track for several blocks in a row gives the same samples as going
 * block by block. One song with uneven note starts is played twice by fresh engines, with one and
 * with four blocks per order, and both the sound and the number of stolen voices are compared. The
 * last test looks at the order in which tracks get their turn, by having each one note its id
 * whenever it writes.
 */
import type { PlaybackPlan, PlaybackPlanTrack } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { AudioEngine } from "./engine.ts";
import { BLOCK_FRAMES } from "./parts.ts";
import { preparePlan } from "./plan/preparePlan.ts";
import { firstDifference } from "./testing/measure.ts";
import { CONFIG, RATE, type Sound, start } from "./testing/playing.ts";
import { type Song, songOf } from "./testing/song.ts";

const SECONDS = 3;

/** Played by hand: no two notes begin together. The tempo changes, and an LFO moves in time with it. */
function playedSong(): Song {
  const { plan, samples } = songOf(12, SECONDS);
  const [{ timeSignatureNumerator, timeSignatureDenominator }] = plan.tempoMap;
  const signature = { timeSignatureNumerator, timeSignatureDenominator };
  // The tempos begin at beats 0, 1.7 and 3.4, so all three are heard within the loop, which ends
  // at beat 4.4.
  const tempoMap = [120, 150, 95].map((bpm, index) => ({ startBeat: 1.7 * index, bpm, ...signature }));
  return { plan: { ...plan, tempoMap, tracks: plan.tracks.map(playedByHand) } as PlaybackPlan, samples };
}

function playedByHand(track: PlaybackPlanTrack, place: number): PlaybackPlanTrack {
  const eventLanes = track.eventLanes.map((lane) => ({
    ...lane,
    events: lane.events
      .map((event, index) => {
        if (event.kind === "audioRegion") return event;
        // Delays a note by 0 to 10 ninetieths of a beat. On the first track, notes 0, 1 and 2 move
        // by 0, 7 and 3 ninetieths. Close notes can change places by this, hence the sort that
        // follows.
        return { ...event, startBeats: event.startBeats + ((7 * index + 3 * place) % 11) / 90 };
      })
      .sort((one, other) => ("startBeats" in one && "startBeats" in other ? one.startBeats - other.startBeats : 0)),
  }));
  const { instrument } = track;
  if (instrument.kind !== "synth") return { ...track, eventLanes };
  const lfo1 = { ...instrument.patch.lfo1, rateMode: "sync", syncPeriodBeats: 1 };
  return { ...track, eventLanes, instrument: { ...instrument, patch: { ...instrument.patch, lfo1 } } } as typeof track;
}

function play({ plan, samples }: Song, voices: number, blocksAtATime: number): Sound & { stolen: number } {
  const engine = new AudioEngine({ ...CONFIG, maxVoices: voices, maxSynthVoices: voices });
  for (const sample of samples) engine.addSample(sample);
  engine.setPlan(preparePlan(plan, RATE));
  engine.apply({ type: "set_loop_region", enabled: true, startBeats: 1, endBeats: 4.4 });
  engine.apply(start());
  const frames = SECONDS * RATE;
  // A block may run past the last frame that is wanted, and set() throws when its source doesn't
  // fit, so there is room for one block more.
  const sound = { left: new Float32Array(frames + BLOCK_FRAMES), right: new Float32Array(frames + BLOCK_FRAMES) };
  for (let frame = 0, block = 0; frame < frames; block++) {
    if (block % blocksAtATime === 0) engine.order(blocksAtATime);
    const count = engine.renderBlock();
    sound.left.set(engine.output.sound.left.subarray(0, count), frame);
    sound.right.set(engine.output.sound.right.subarray(0, count), frame);
    frame += count;
  }
  const { synth, sampled } = engine.voices;
  engine.release();
  // The smaller count exceeds 0 only if both pools had to steal.
  return { ...sound, stolen: Math.min(synth.stolenCount, sampled.stolenCount) };
}

test.each([
  { what: "enough voices", voices: 128, isCrowded: false },
  { what: "notes that have to end for others", voices: 8, isCrowded: true },
])("several blocks at a time sound as they do one by one, with $what", ({ voices, isCrowded }) => {
  const song = playedSong();
  const one = play(song, voices, 1);
  const several = play(song, voices, 4);
  expect(one.stolen > 0).toBe(isCrowded);
  expect(several.stolen).toBe(one.stolen);
  expect(firstDifference(one, several)).toBe(-1);
});

test("each track is rendered for all blocks that were ordered before the next one has its turn", () => {
  const engine = new AudioEngine(CONFIG);
  engine.setPlan(preparePlan(songOf(2, 1).plan, RATE));
  engine.apply(start());
  const turns: number[] = [];
  for (const { id } of engine.tracks.all) engine.tracks.get(id).taps = { postFader: { write: () => turns.push(id) } };
  engine.order(4);
  for (let block = 0; block < 4; block++) engine.renderBlock();
  engine.renderBlock();
  // The first call renders all four ordered blocks, track by track, and the next three only hand
  // them out. The fifth block wasn't ordered, so each track gets a single turn.
  expect(turns).toEqual([1, 1, 1, 1, 2, 2, 2, 2, 1, 2]);
});
