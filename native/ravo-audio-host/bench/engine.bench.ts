// A song of 16 tracks with synthesizers, samplers, recordings and effects: rendered with all cores and with one, a short
// one too, and measured as a mix. The reference is how long it sounds.
import { availableParallelism } from "node:os";
import { fileURLToPath } from "node:url";
import { descriptorOf } from "../src/effects/testing/descriptorOf.ts";
import type { OfflineJob } from "../src/engine/offline/offlineRun.ts";
import { type OfflineOptions, renderOffline } from "../src/engine/offline/renderOffline.ts";
import { preparePlan } from "../src/engine/plan/preparePlan.ts";
import { CONFIG, RATE } from "../src/engine/testing/playing.ts";
import { songOf } from "../src/engine/testing/song.ts";
import { probesFor } from "../src/host/jobs/probes.ts";

const TRACKS = 16;
const SECONDS = 120;
const SHORT_SECONDS = 20;

const MIN_SPEED = 60;
const MIN_MEASURED_SPEED = 20;
/** A tenth is left to chance. */
const MAX_SLOWDOWN = 1.1;

// As the program's launcher has it: otherwise much of the time would go into compiling for each thread.
process.env.NODE_COMPILE_CACHE ??= fileURLToPath(new URL("../../../node_modules/.cache/compiled", import.meta.url));

let hasMissed = false;
console.log(`${TRACKS} tracks, ${availableParallelism()} cores:`);

const short = jobOf(SHORT_SECONDS);
// This thread's code has to be compiled first, so that neither has an advantage.
await secondsFor(short, { threads: 0 });
const alone = await secondsFor(short, { threads: 0 });
const first = await secondsFor(short);
report(`${SHORT_SECONDS} s as it is rendered first, next to one core`, first / alone, MAX_SLOWDOWN);

const long = jobOf(SECONDS);
await secondsFor(long);
report(`${SHORT_SECONDS} s once there are threads, next to one core`, (await secondsFor(short)) / alone, MAX_SLOWDOWN);
report(`${SECONDS} s with all cores, next to real time`, (await secondsFor(long)) / SECONDS, 1 / MIN_SPEED);
report(`${SECONDS} s with one core, next to real time`, (await secondsFor(long, { threads: 0 })) / SECONDS);

const range = { startFrame: 0, endFrame: SECONDS * RATE };
const probes = probesFor({ kind: "mix" }, long.plan!, RATE, range);
report(
  `measuring the mix, next to real time`,
  (await secondsFor(long, probes.options)) / SECONDS,
  1 / MIN_MEASURED_SPEED,
);
process.exit(hasMissed ? 1 : 0);

function jobOf(seconds: number): OfflineJob {
  const { plan, samples } = songOf(TRACKS, seconds);
  const limiter = descriptorOf("limiter", { mode: 1, thresholdDb: -1, ceilingDb: -0.3 });
  const commands = [{ type: "set_output_effect", slot: 0, effect: limiter } as const];
  return { config: CONFIG, plan: preparePlan(plan, RATE), commands, samples, durationSeconds: seconds };
}

async function secondsFor(job: OfflineJob, options?: OfflineOptions): Promise<number> {
  const start = performance.now();
  await renderOffline(job, () => {}, options);
  return (performance.now() - start) / 1000;
}

function report(what: string, ratio: number, most?: number) {
  const limit = most === undefined ? "" : ` (at most ${most.toFixed(3)})`;
  console.log(`${what}: ${ratio.toFixed(3)}${limit}${ratio < 1 ? `, ${(1 / ratio).toFixed(1)} times as fast` : ""}`);
  if (most !== undefined && ratio > most) hasMissed = true;
}
