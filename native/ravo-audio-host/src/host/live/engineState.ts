/*
 * Moves what an engine is doing into a new one with another configuration. `stateOf` takes a
 * snapshot of the old engine, and `engineFrom` replays it on a new one through samples, plan and
 * commands. The order of the replay matters: the song's content comes first, then the clock, the
 * transport, what hands hold, and last a start that is still to come.
 */
import type {
  AudioEngineCommand,
  AudioEngineConfig,
  PlanTransportFence,
  SetTransportCommand,
} from "@corvane/agent/audioEngine";
import { AudioEngine, type EngineOptions } from "../../engine/engine.ts";
import type { PreparedPlan } from "../../engine/plan/preparePlan.ts";
import { commandsOf } from "../../engine/readout/commandsOf.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";

/** The state that a new engine takes over from the one that it replaces. */
export interface EngineState {
  /**
   * The new engine's configuration. Its rate may differ from that of the engine that is replaced.
   */
  readonly config: AudioEngineConfig;
  readonly samples: readonly InstrumentSample[];
  /** Prepared for the configuration's rate. */
  readonly plan: PreparedPlan | null;
  /**
   * Without a fence, `plan` is null as well.
   */
  readonly fence: PlanTransportFence | undefined;
  readonly commands: readonly AudioEngineCommand[];
  /**
   * In frames at the configuration's rate: 96,000 frames at 48,000 Hz become 88,200 at 44,100 Hz,
   * two seconds in both.
   */
  readonly clock: number;
  readonly isPlaying: boolean;
  /** What hands hold while the song plays. */
  readonly holds: readonly AudioEngineCommand[];
  /**
   * Kept in seconds, so it holds at any rate.
   */
  readonly positionSeconds: number;
  /** A scheduled start whose time or plan hasn't come yet. */
  readonly awaitedStart: SetTransportCommand | null;
}

export function stateOf(
  engine: AudioEngine,
  config: AudioEngineConfig,
  plan: PreparedPlan | null,
  fence: PlanTransportFence | undefined,
): EngineState {
  const { isPlaying, seconds: positionSeconds } = engine.playback.transport;
  return {
    config,
    samples: [...engine.samples.values()],
    plan: fence ? plan : null,
    fence,
    commands: commandsOf(engine),
    clock: Math.round((engine.clock / engine.sampleRate) * config.sampleRate),
    isPlaying,
    holds: engine.tracks.all.flatMap(({ id: trackId, held }) =>
      Array.from(held, (hold) => ({ type: "hold_automation" as const, trackId, ...hold })),
    ),
    positionSeconds,
    awaitedStart: engine.playback.awaitedStart,
  };
}

export function engineFrom(state: EngineState, options: EngineOptions): AudioEngine {
  const { config, samples, plan, fence, commands, clock, isPlaying, holds, positionSeconds, awaitedStart } = state;
  const engine = new AudioEngine(config, options);
  for (const sample of samples) engine.addSample(sample);
  engine.setPlan(plan, fence);
  for (const command of commands) engine.apply(command);
  // Set before the transport commands, since a scheduled start is timed against this clock.
  engine.clock = clock;
  // A stopped song gets its position without being started: 1.5 seconds at 44,100 Hz are frame
  // 66,150.
  if (isPlaying) engine.apply({ type: "set_transport", playing: true, positionSeconds });
  else engine.playback.transport.frame = Math.round(positionSeconds * config.sampleRate);
  for (const hold of holds) engine.apply(hold);
  if (awaitedStart) engine.apply(awaitedStart);
  return engine;
}
