// The program itself plays songs through the machine's sound card, or to nobody where there is none: as a musician hears
// them, without a gap. How soon it makes its first sound is measured next to the start of an empty program.
import { spawn, spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import {
  playbackPlanSimpleSynthClip,
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
} from "@corvane/agent/audioEngine";
import { CONFIG } from "../src/engine/testing/playing.ts";
import { songOf } from "../src/engine/testing/song.ts";
import { writeSound } from "../src/files/soundWriter.ts";
import { Client, LAUNCHER, until } from "../src/host/testing/client.ts";

const SONGS = [
  { tracks: 16, hasEffects: true },
  { tracks: 100, hasEffects: true },
  // With more tracks, a minute has more notes than a plan may have.
  { tracks: 248, hasEffects: false },
];
/**
 * Both the length of each song and how long it is listened to.
 */
const SECONDS = Number(process.env.BENCH_SECONDS ?? 60);
const MAX_UNDERRUNS = 0;

const folder = mkdtempSync(join(tmpdir(), "underruns-"));
/**
 * Goes along with each plan, together with a generation that `install` counts up.
 */
const fence = { rendererEpoch: "bench", sessionId: "bench" };
let generation = 0;
let sequence = 0;

/**
 * The yardstick for the start: `spawnSync` returns when the empty program has ended, so its exit
 * is included. With 40 ms here, a first sound after 400 ms is reported as 10.0 times as long.
 */
const emptyStart = performance.now();
spawnSync(process.execPath, ["-e", ""]);
const emptyMs = performance.now() - emptyStart;

const start = performance.now();
/**
 * The host is spoken to through its input and output. The folder is named as an allowed root for
 * samples and for plan files, since both are written there below.
 */
const child = spawn(LAUNCHER, ["--stdio", "--parent-pid", `${process.pid}`], {
  stdio: ["pipe", "pipe", "ignore"],
  env: {
    ...process.env,
    [RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV]: folder,
    [RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV]: folder,
  },
});
const client = new Client(child.stdout, child.stdin);
await client.get("open_device", { bufferFrames: 256 });
await client.get("configure", { config: CONFIG });
await install({ plan: playbackPlanSimpleSynthClip });
await transport(true);
// Waits for a diagnostics event with a peak above zero, so the time measured next includes the way
// of that event back to this process.
await until(() => client.events.diagnostics?.some(({ peakOutput }) => peakOutput > 0));
const firstSoundMs = performance.now() - start;
console.log(
  `from start to first sound: ${firstSoundMs.toFixed(0)} ms, ${(firstSoundMs / emptyMs).toFixed(1)} times as long as an empty program takes`,
);

await transport(false);
// Samples are registered once, from a song of a single track. `play` registers none, so the plans
// of all SONGS have to get by with these.
for (const { id, channels, sampleRate } of songOf(1, SECONDS).samples) {
  const absolutePath = join(folder, `${id}.wav`);
  const format = { container: "wav", encoding: "float32", channels: channels.length, sampleRate } as const;
  await writeSound(absolutePath, format, [[...channels]]);
  const registration = { assetId: `sample-${id}`, absolutePath, format: "wav", bufferId: id, usage: "clip" };
  await client.get("register_sample_asset", registration);
}
let underruns = 0;
// One song after the other, as they share the host, the plan file and the running counts.
for (const song of SONGS) underruns += await play(song);

await client.get("shutdown");
rmSync(folder, { recursive: true });
process.exit(underruns > MAX_UNDERRUNS ? 1 : 0);

/** How often there was too little sound. */
async function play({ tracks, hasEffects }: (typeof SONGS)[number]): Promise<number> {
  const { plan } = songOf(tracks, SECONDS);
  // Tracks are copied with an empty list of effects, which leaves the plan from `songOf` as it
  // was.
  const played = hasEffects ? plan.tracks : plan.tracks.map((track) => ({ ...track, effects: [] }));
  const planFilePath = join(folder, "plan.json");
  writeFileSync(planFilePath, JSON.stringify({ ...plan, tracks: played }));
  await setTimeout(500);
  await install({ planFilePath });
  await setTimeout(500);

  // The count is read before and after, and the difference belongs to this song: 3 before and 5
  // after make 2. The second reading comes before the transport stops, so that it describes a host
  // that is still playing.
  const before = await client.get("diagnostics");
  await transport(true);
  await setTimeout(1000 * SECONDS);
  const after = await client.get("diagnostics");
  await transport(false);
  const count = after.underrunCount - before.underrunCount;
  console.log(
    `${tracks} tracks ${hasEffects ? "with" : "without"} effects for ${SECONDS} s: ${count} underruns (at most ${MAX_UNDERRUNS}), ${(after.transportSeconds! / SECONDS).toFixed(3)} times as fast as real time, ${(100 * after.processUtilization!).toFixed(0)} % of a core, ${after.estimatedOutputLatencyMs!.toFixed(1)} ms from the engine to the ear`,
  );
  return count;
}

async function install(plan: object) {
  // The fence and the new generation are spread last, so they win over fields of the same name in
  // the plan.
  await client.get("replace_playback_plan", { ...plan, ...fence, audioGeneration: ++generation });
}

async function transport(playing: boolean) {
  // Playing starts at beat 0 each time. When stopping, `false` is spread, which adds no field, so
  // no position is sent.
  const commands = [{ type: "set_transport", playing, ...(playing && { positionBeats: 0 }) }];
  await client.get("command_batch", { batch: { version: 4, sequence: ++sequence, commands } });
}
