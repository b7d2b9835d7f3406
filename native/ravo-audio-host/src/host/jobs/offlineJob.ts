/*
 * Prepares what an offline render needs, in three steps that the caller takes in order. The large
 * parts of a request are read and put back into it, the setup is checked, and the job is built
 * from both. Building refuses a plan whose samples are missing, and gives the job more voices
 * where its notes would crowd each other out.
 */
import {
  type AudioEngineCommandBatch,
  type AudioEngineConfig,
  type PlaybackPlan,
  SIDECAR_ENGINE_MAX_SYNTH_VOICES,
  SIDECAR_ENGINE_MAX_VOICES,
  type SynthPatchWire,
  validateAudioEngineCommandBatch,
  validateAudioEngineConfig,
} from "@corvane/agent/audioEngine";
import { crowdedKinds } from "../../engine/offline/crowdedKinds.ts";
import type { OfflineJob } from "../../engine/offline/offlineRun.ts";
import { preparePlan } from "../../engine/plan/preparePlan.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { invalidRequest } from "../hostError.ts";
import { type PartSource, readPart } from "./partSource.ts";

/** A request whose large parts are still to be read. */
export interface OfflineParts<Request> {
  request: Omit<Request, "playbackPlan" | "setupBatch">;
  plan?: PartSource;
  setupBatch?: PartSource;
}

interface OfflineSetup {
  config: AudioEngineConfig;
  setupBatch?: AudioEngineCommandBatch;
  /**
   * Takes the place of the config's own rate when present.
   */
  sampleRate?: number;
  durationSeconds: number;
}

/**
 * A part without a source leaves its member out altogether. The cast checks nothing, so what was
 * read still has to be validated before use.
 */
export async function readRequest<Request>({ request, plan, setupBatch }: OfflineParts<Request>): Promise<Request> {
  const parts = {
    ...(plan && { playbackPlan: await readPart(plan) }),
    ...(setupBatch && { setupBatch: await readPart(setupBatch) }),
  };
  return { ...request, ...parts } as Request;
}

/**
 * Throws the validators' own errors; a caller that wants a refusal wraps this in `refuseUnless`.
 */
export function checkSetup({ config, setupBatch }: Pick<OfflineSetup, "config" | "setupBatch">): void {
  validateAudioEngineConfig(config);
  if (setupBatch !== undefined) validateAudioEngineCommandBatch(setupBatch);
}

export function offlineJob(
  { config, setupBatch, sampleRate = config.sampleRate, durationSeconds }: OfflineSetup,
  plan: PlaybackPlan | undefined,
  samples: readonly InstrumentSample[],
): OfflineJob {
  const commands = setupBatch?.commands ?? [];
  if (plan) assertHasSamples(plan, samples, commands);
  // The plan is prepared at the same rate that goes into the config, so that both count frames
  // alike.
  const job: OfflineJob = {
    config: { ...config, sampleRate },
    plan: plan ? preparePlan(plan, sampleRate) : null,
    commands,
    samples,
    durationSeconds,
  };
  if (crowdedKinds(job).size === 0) return job;
  // While playing, notes have to end early where too many sound at once. A file has the time for all of them.
  const voices = { maxVoices: SIDECAR_ENGINE_MAX_VOICES, maxSynthVoices: SIDECAR_ENGINE_MAX_SYNTH_VOICES };
  // Both limits are set even if only one kind is crowded. The job is copied, and the caller's
  // config stays as it was.
  return { ...job, config: { ...job.config, ...voices } };
}

/** While playing, a missing sample is only silent. A file that lacks it would pass for the whole song. */
function assertHasSamples(
  { tracks }: PlaybackPlan,
  samples: readonly InstrumentSample[],
  commands: AudioEngineCommandBatch["commands"],
) {
  // A sample counts as present if it was handed over or if a command of the setup batch registers
  // it.
  const held = new Set(samples.map(({ id }) => id));
  for (const command of commands) if (command.type === "register_sample_buffer") held.add(command.buffer.id);
  // Samples are played in two ways: by events that name a buffer, and by the oscillators of a
  // synth.
  const played = tracks.flatMap(({ instrument, eventLanes }) => [
    ...eventLanes.flatMap(({ events }) => events.flatMap((event) => ("bufferId" in event ? [event.bufferId] : []))),
    ...(instrument.kind === "synth" ? oscillatorSamples(instrument.patch) : []),
  ]);
  // Each id counts once: with 3, 3, 8 and 9 played and only 9 held, two are missing, 3 and 8.
  const missing = [...new Set(played)].filter((id) => !held.has(id));
  if (missing.length === 0) return;
  const shown = missing.slice(0, 5).join(", ");
  throw invalidRequest(`${missing.length} samples that the plan plays are not registered, such as ${shown}.`);
}

/**
 * An oscillator that is absent or switched off needs no sample. The id is compared with undefined,
 * so that 0 counts as one too.
 */
function oscillatorSamples({ oscA, oscB }: Partial<SynthPatchWire>): number[] {
  return [oscA, oscB].flatMap((oscillator) => {
    const source = oscillator?.enabled ? oscillator.source : undefined;
    return source?.mode === "sample" && source.bufferId !== undefined ? [source.bufferId] : [];
  });
}
