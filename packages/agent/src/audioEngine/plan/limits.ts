import { SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK, SIDECAR_ENGINE_MAX_TRACKS } from "../engine/config.ts";

// The bounds of a playback plan, both ends included.

export const PLAYBACK_PLAN_SCHEMA_VERSION = 3;

export const PLAYBACK_PLAN_MAX_TRACKS = SIDECAR_ENGINE_MAX_TRACKS;
/** Each clip is one event lane. */
export const PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK = 512;
export const PLAYBACK_PLAN_MAX_TOTAL_EVENTS = 65536;
export const PLAYBACK_PLAN_MAX_EVENTS_PER_LANE = 65536;
export const PLAYBACK_PLAN_MAX_TEMPO_SEGMENTS = 256;
export const PLAYBACK_PLAN_MAX_EFFECTS_PER_TRACK = SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK;
export const PLAYBACK_PLAN_MAX_SAMPLE_HANDLES_PER_TRACK = 1024;
/** Of the plan's text, in UTF-8. */
export const PLAYBACK_PLAN_MAX_PAYLOAD_BYTES = 64 * 1024 * 1024;
export const PLAYBACK_PLAN_MAX_AUTOMATION_LANES = 256;
export const PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE = 512;

export const PLAYBACK_PLAN_MIN_BEAT = 0;
export const PLAYBACK_PLAN_MAX_BEAT = 1048576;
export const PLAYBACK_PLAN_MIN_DURATION_BEATS = 1 / 128;
export const PLAYBACK_PLAN_MAX_DURATION_BEATS = 65536;
export const PLAYBACK_PLAN_MIN_BPM = 1;
export const PLAYBACK_PLAN_MAX_BPM = 999;
export const PLAYBACK_PLAN_MIN_MIDI_PITCH = 0;
export const PLAYBACK_PLAN_MAX_MIDI_PITCH = 127;
export const PLAYBACK_PLAN_MIN_VELOCITY = 0;
export const PLAYBACK_PLAN_MAX_VELOCITY = 127;
export const PLAYBACK_PLAN_MIN_PLAYBACK_RATE = 1 / 64;
export const PLAYBACK_PLAN_MAX_PLAYBACK_RATE = 64;
/** Of every time of an audio region. */
export const PLAYBACK_PLAN_MAX_REGION_SECONDS = 86400;
/** +24 dB. */
export const PLAYBACK_PLAN_MAX_REGION_GAIN = 10 ** (24 / 20);
export const PLAYBACK_PLAN_MAX_LAYER_GAIN = PLAYBACK_PLAN_MAX_REGION_GAIN;

/** The voices of engine track E are numbered from E times this. */
export const PLAYBACK_PLAN_VOICE_ID_STRIDE = 8192;
export const PLAYBACK_PLAN_MAX_VOICE_GROUPS_PER_TRACK = PLAYBACK_PLAN_VOICE_ID_STRIDE;

/** The rates that the sampler asks for; a plan allows wider ones. */
export const PLAYBACK_PLAN_MIN_CLAMPED_PLAYBACK_RATE = 1 / 32;
export const PLAYBACK_PLAN_MAX_CLAMPED_PLAYBACK_RATE = 8;
