import { isRecord } from "@corvane/sound-catalog";
import { isPlaybackAutomationTarget } from "../plan/automationShape.ts";
import { isPlanTransportFence, type PlanTransportFence } from "../plan/envelope.ts";
import type { PlaybackAutomationTarget } from "../plan/playbackPlan.ts";
import { type Fields, isFiniteNumber, isOneOf } from "../values.ts";
import { type AudioEngineConfig, isAudioEngineConfig } from "./config.ts";
import type { EffectDescriptor } from "./effectDescriptor.ts";
import {
  isPreviewStartCommand,
  type PreviewStartCommand,
  type PreviewStopCommand,
  type SetPreviewGainCommand,
} from "./previewCommands.ts";
import {
  isOptionalVoiceScope,
  type SamplerVoiceLayer,
  type SynthPatchWire,
  type SynthVoiceLayer,
  type VoiceScope,
} from "./voices.ts";

// Live changes of the engine. Track ids are the engine's numbers, gains are linear, and `rampMs` is a glide's length.

/** When a command takes effect, on the host's schedule clock; without a time, or with a past one, at once. */
export interface Scheduled {
  timeSeconds?: number;
  /** Commands of one group can be cancelled together. */
  scheduleGroupId?: string;
  /** Names one scheduled note. */
  scheduleId?: string;
}

export type ToneWaveform = "sine" | "saw" | "square" | "triangle";

export interface TrackMixParams {
  gain: number;
  pan: number;
  mute: boolean;
  solo: boolean;
}

export interface SetTransportCommand {
  type: "set_transport";
  playing: boolean;
  positionSeconds?: number;
  positionBeats?: number;
  tempoBpm?: number;
  timeSeconds?: number;
  clearScheduledCommands?: boolean;
  resetTails?: boolean;
  /** The plan that has to be in place before this start may sound. */
  planFence?: PlanTransportFence;
}

interface ClickSound {
  frequencyHz: number;
  gain: number;
  durationSeconds: number;
}

/** Clicks on the felt beats of the song; the first of each bar is accented. */
export interface MetronomeClicks {
  feltBeatsPerBar: number;
  /** The length of one, in beats. */
  absoluteUnitPerFeltBeat: number;
  accent: ClickSound;
  beat: ClickSound;
}

/** Sample data in the command itself, for a sample that has no file. */
export interface SampleBuffer {
  id: number;
  usage: "clip" | "instrument";
  /** One or two lists of samples. */
  channels: readonly ArrayLike<number>[];
  sampleRate: number;
  frameCount: number;
  loopStartFrame: number | null;
  loopEndFrame: number | null;
}

export interface InstrumentParamTarget {
  kind: "instrument";
  trackId: number;
  param: "levelDb" | "tone" | "attack" | "release";
}

/**
 * What the engine plays in place of what the plan automates, in the unit of the target: a hand's value; "own", what the track
 * has without automation, for a lane that the next plan won't have; or, for one that only the next plan will have, a value
 * that counts until then.
 */
export type HeldAutomation = number | "own" | { readonly untilPlanned: number };

export type AudioEngineCommand =
  | { type: "negotiate_version"; version: number }
  | { type: "configure"; config: AudioEngineConfig }
  | SetTransportCommand
  | { type: "set_loop_region"; enabled: boolean; startBeats: number; endBeats: number }
  | { type: "upsert_track"; track: { id: number } & TrackMixParams }
  | { type: "remove_track"; trackId: number }
  | ({ type: "set_track_params"; trackId: number; rampMs?: number } & Partial<TrackMixParams>)
  | { type: "set_effect"; trackId: number; slot: number; effect?: EffectDescriptor | null }
  | { type: "set_output_effect"; slot: number; effect?: EffectDescriptor | null }
  | { type: "set_param"; target: InstrumentParamTarget; value: number; rampMs?: number }
  /** Until null or the stop. */
  | { type: "hold_automation"; trackId: number; target: PlaybackAutomationTarget; value: HeldAutomation | null }
  | { type: "set_master"; gain: number; rampMs?: number }
  | { type: "set_calibration"; enabled: boolean; frequencyHz?: number; gain?: number }
  /** Null for none. */
  | { type: "set_metronome"; clicks: MetronomeClicks | null }
  | ({
      type: "set_synthetic_source";
      trackId: number;
      enabled: boolean;
      frequencyHz?: number;
      gain?: number;
      waveform?: ToneWaveform;
    } & Scheduled)
  | { type: "register_sample_buffer"; buffer: SampleBuffer }
  | ({ type: "note_on"; layer: SamplerVoiceLayer } & Scheduled)
  | ({ type: "synth_note_on"; layer: SynthVoiceLayer } & Scheduled)
  | ({ type: "note_off" | "synth_note_off"; trackId: number; voiceId: number; voiceScope?: VoiceScope } & Scheduled)
  | { type: "set_synth_mod_wheel" | "set_synth_pitch_bend"; trackId: number; value: number }
  | { type: "set_synth_patch"; trackId: number; patch: SynthPatchWire; rampMs?: number }
  | { type: "synth_all_notes_off" | "sampler_all_notes_off"; voiceScope?: VoiceScope }
  | { type: "kill_synth_voices" | "kill_sampler_voices"; voiceScope?: VoiceScope; resetTails?: boolean }
  | { type: "all_notes_off" }
  | { type: "reset_diagnostics" }
  | { type: "reset"; resetDiagnostics?: boolean }
  /** Without a group, everything that is scheduled. */
  | { type: "clear_scheduled_commands"; scheduleGroupId?: string }
  /** The track whose details the diagnostics report; 0 for none. */
  | { type: "set_diagnostics_focus"; trackId: number }
  | PreviewStartCommand
  | PreviewStopCommand
  | SetPreviewGainCommand;

type AudioEngineCommandType = AudioEngineCommand["type"];

/** Whether the engine can take the command. What it can do without is not looked at. */
export function isAudioEngineCommand(value: unknown): value is AudioEngineCommand {
  return (
    isRecord(value) &&
    typeof value.type === "string" &&
    Object.hasOwn(COMMAND_CHECKS, value.type) &&
    COMMAND_CHECKS[value.type as AudioEngineCommandType](value)
  );
}

const always = () => true;
const finite =
  (...fields: string[]) =>
  (command: Fields) =>
    fields.every((field) => isFiniteNumber(command[field]));
const switched = ({ enabled }: Fields) => typeof enabled === "boolean";
const hasVoiceScope = ({ voiceScope }: Fields) => isOptionalVoiceScope(voiceScope);
const startsVoice = ({ layer }: Fields) => isRecord(layer) && hasVoiceScope(layer);
const isClickSound = (sound: unknown) => isRecord(sound) && finite("frequencyHz", "gain", "durationSeconds")(sound);
const isPositive = (value: unknown) => isFiniteNumber(value) && value > 0;
const areClicks = (clicks: unknown) =>
  isRecord(clicks) &&
  isPositive(clicks.feltBeatsPerBar) &&
  isPositive(clicks.absoluteUnitPerFeltBeat) &&
  isClickSound(clicks.accent) &&
  isClickSound(clicks.beat);
const endsVoice = (command: Fields) => finite("trackId", "voiceId")(command) && hasVoiceScope(command);

const COMMAND_CHECKS: Record<AudioEngineCommandType, (command: Fields) => boolean> = {
  negotiate_version: finite("version"),
  configure: ({ config }) => isAudioEngineConfig(config),
  set_transport: ({ playing, positionSeconds, positionBeats, planFence }) =>
    typeof playing === "boolean" &&
    (positionSeconds === undefined || isFiniteNumber(positionSeconds)) &&
    (positionBeats === undefined || isFiniteNumber(positionBeats)) &&
    (planFence === undefined || isPlanTransportFence(planFence)),
  set_loop_region: (command) => switched(command) && finite("startBeats", "endBeats")(command),
  upsert_track: ({ track }) =>
    isRecord(track) &&
    finite("id", "gain", "pan")(track) &&
    typeof track.mute === "boolean" &&
    typeof track.solo === "boolean",
  remove_track: finite("trackId"),
  set_track_params: finite("trackId"),
  set_effect: finite("trackId", "slot"),
  set_output_effect: finite("slot"),
  set_param: ({ target, value }) => isRecord(target) && isFiniteNumber(value),
  hold_automation: ({ trackId, target, value }) =>
    isFiniteNumber(trackId) &&
    isPlaybackAutomationTarget(target) &&
    (value === null ||
      value === "own" ||
      isFiniteNumber(value) ||
      (isRecord(value) && isFiniteNumber(value.untilPlanned))),
  set_master: finite("gain"),
  set_calibration: switched,
  set_metronome: ({ clicks }) => clicks === null || areClicks(clicks),
  set_synthetic_source: (command) => switched(command) && finite("trackId")(command),
  register_sample_buffer: ({ buffer }) =>
    isRecord(buffer) && finite("id")(buffer) && isOneOf(["clip", "instrument"], buffer.usage),
  note_on: startsVoice,
  synth_note_on: startsVoice,
  note_off: endsVoice,
  synth_note_off: endsVoice,
  set_synth_mod_wheel: finite("trackId", "value"),
  set_synth_pitch_bend: finite("trackId", "value"),
  set_synth_patch: (command) => finite("trackId")(command) && isRecord(command.patch),
  synth_all_notes_off: hasVoiceScope,
  sampler_all_notes_off: hasVoiceScope,
  kill_synth_voices: hasVoiceScope,
  kill_sampler_voices: hasVoiceScope,
  all_notes_off: always,
  reset_diagnostics: always,
  reset: always,
  clear_scheduled_commands: always,
  set_diagnostics_focus: finite("trackId"),
  preview_start: isPreviewStartCommand,
  preview_stop: always,
  set_preview_gain: finite("gain"),
};
