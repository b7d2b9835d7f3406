// A song of 16 tracks with synthesizers, samplers, recordings and effects, rendered to the end of its last echo. The
// reference is how long it sounds.
import { fileURLToPath } from "node:url";
import { descriptorOf } from "../src/effects/testing/descriptorOf.ts";
import { renderOffline } from "../src/engine/offline/renderOffline.ts";
import { preparePlan } from "../src/engine/plan/preparePlan.ts";
import { CONFIG, RATE } from "../src/engine/testing/playing.ts";
import { songOf } from "../src/engine/testing/song.ts";

const MIN_SPEED = 10;
const TRACKS = 16;
const SECONDS = 120;

const { plan, samples } = songOf(TRACKS, SECONDS);
const limiter = descriptorOf("limiter", { mode: 1, thresholdDb: -1, ceilingDb: -0.3 });
const job = {
  config: CONFIG,
  plan: preparePlan(plan, RATE),
  commands: [{ type: "set_output_effect", slot: 0, effect: limiter } as const],
  samples,
  durationSeconds: SECONDS,
};

// As the program's launcher has it: otherwise much of the time would go into compiling for each thread.
process.env.NODE_COMPILE_CACHE ??= fileURLToPath(new URL("../../../node_modules/.cache/compiled", import.meta.url));

const start = performance.now();
await renderOffline(job, () => {}, { tailPolicy: { mode: "effect_tail" } });
const seconds = (performance.now() - start) / 1000;
const speed = SECONDS / seconds;
console.log(
  `${TRACKS} tracks of ${SECONDS} s: ${seconds.toFixed(1)} s, ${speed.toFixed(1)} times faster than real time (at least ${MIN_SPEED})`,
);
process.exit(speed < MIN_SPEED ? 1 : 0);
