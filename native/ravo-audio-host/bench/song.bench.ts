// What a song costs on one core: 16 tracks with synthesizers, samplers, recordings and effects. The reference is a row
// of plain filters over typed arrays, which stays as it is, so that the ratio tells how the engine has changed.
import { OfflineRun } from "../src/engine/offline/offlineRun.ts";
import { preparePlan } from "../src/engine/plan/preparePlan.ts";
import { CONFIG, RATE } from "../src/engine/testing/playing.ts";
import { songOf } from "../src/engine/testing/song.ts";

/** Half of the 7 that it was before the engine's innermost loops were written in WebAssembly. */
const MAX_RATIO = 3.5;
const TRACKS = 16;
const SECONDS = 24;
const ROUNDS = 3;

const { plan, samples } = songOf(TRACKS, SECONDS);
const job = { config: CONFIG, plan: preparePlan(plan, RATE), commands: [], samples, durationSeconds: SECONDS };

/** In turns, second by second, so that whatever else the machine does slows down both alike. */
let ratio = Number.POSITIVE_INFINITY;
let speed = 0;
for (let round = 0; round < ROUNDS; round++) {
  const run = new OfflineRun(job);
  const times = { song: 0, filters: 0 };
  for (let second = 1; second <= SECONDS; second++) {
    times.song += secondsOf(() => {
      while (run.frame < second * RATE) run.renderBlock();
    });
    times.filters += secondsOf(filterOneSecond);
  }
  ratio = Math.min(ratio, times.song / times.filters);
  speed = Math.max(speed, SECONDS / times.song);
}
console.log(
  `${TRACKS} tracks on one core: ${speed.toFixed(1)} times faster than real time, ${ratio.toFixed(2)} times the filters (at most ${MAX_RATIO})`,
);
process.exit(ratio > MAX_RATIO ? 1 : 0);

/** Of this thread alone, so that waiting for the processor doesn't count. */
function secondsOf(work: () => void): number {
  const before = process.threadCpuUsage();
  work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1e6;
}

/** Eight second-order filters for each of 16 tracks. */
function filterOneSecond() {
  const sound = new Float32Array(128);
  for (let frame = 0; frame < RATE; frame += sound.length) {
    for (let filter = 0; filter < 8 * TRACKS; filter++) {
      sound.fill(0.1);
      let state1 = 0;
      let state2 = 0;
      for (let index = 0; index < sound.length; index++) {
        const input = sound[index];
        const output = 0.2 * input + state1;
        state1 = 0.3 * input + 0.5 * output + state2;
        state2 = 0.1 * input - 0.2 * output;
        sound[index] = output;
      }
    }
  }
}
