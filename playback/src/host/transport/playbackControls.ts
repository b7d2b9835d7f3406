import type { SidecarDiagnostics } from "@corvane/agent";
import type { NoteValues } from "@corvane/page/project/read";
import { createCurrentValue } from "@corvane/page/store";
import type { SynthPatch, TrackEffects, TrackInstrumentSource } from "@corvane/sound-catalog";

export interface PlaybackNote extends NoteValues {
  readonly id: string;
}

export type NotesByTrack = Readonly<Record<string, readonly PlaybackNote[]>>;

/** The whole project, or nothing but the notes that are handed over. */
export type PlaybackPlanNotesMode = "full-project" | "trusted-isolated-notes";

interface PlayOptions {
  /** In beats. */
  readonly startPosition?: number;
  readonly stopAtEnd?: boolean;
  readonly runCountIn?: boolean;
  readonly playbackPlanNotesMode?: PlaybackPlanNotesMode;
  /** Called when the end is reached, and not on a stop. */
  readonly onComplete?: () => void;
}

export interface PresetAuditionOptions {
  readonly pitch?: number;
  readonly velocity?: number;
  readonly durationMs?: number;
  /** The patch of a preset that the user has made. */
  readonly synthPatch?: SynthPatch;
}

/** How everybody in the page plays, seeks and auditions, without holding the engine. */
export interface PlaybackControls {
  /** Without notes, those of the project; the length is in beats. */
  play(notesByTrack?: NotesByTrack, length?: number, options?: PlayOptions): Promise<unknown>;
  pause(): Promise<unknown>;
  stop(): Promise<unknown>;
  seek(beats: number): Promise<unknown>;
  togglePlay(): Promise<unknown>;
  togglePlayInternal(notesByTrack?: NotesByTrack, length?: number): Promise<unknown>;
  setPlaybackStartPosition(beats: number | null): void;
  setTempo(bpm: number): void;

  noteOn(trackId: string, pitch: number, velocity?: number): void;
  noteOff(trackId: string, pitch: number): void;
  setSynthModWheel(trackId: string, value: number): void;
  setSynthPitchBend(trackId: string, value: number): void;
  auditionPreset(presetId: string, options?: PresetAuditionOptions): Promise<void>;

  prepareTrack(trackId: string, presetId?: string): Promise<unknown>;
  setTrackInstrument(trackId: string, presetId: string): void;
  setTrackInstrumentSource(trackId: string, source: TrackInstrumentSource): void;
  setTrackEffects(trackId: string, effects: TrackEffects): void;
  /** From 0 to 1. */
  setTrackVolume(trackId: string, volume: number): void;
  setTrackPan(trackId: string, pan: number): void;
  setMute(trackId: string, isMuted: boolean): void;
  setSolo(trackId: string, isSolo: boolean): void;

  // As they were when the controls were bound. The transport's state has the current values.
  readonly currentTime: number;
  readonly isPlaying: boolean;
  readonly playbackStartPosition: number | null;

  readonly debug: {
    getPlaybackDiagnostics(): unknown;
    runScenario(name: string): Promise<unknown>;
    /** Whether the engine plays again. */
    recoverAudioEngine(): Promise<boolean>;
    getAudioEngineDiagnostics(): SidecarDiagnostics | null;
  };
}

const controls = createCurrentValue<PlaybackControls>();

export function bindPlaybackControls(next: PlaybackControls | null): void {
  controls.reset();
  if (next) controls.bind(next);
}

export const resetPlaybackControls = controls.reset;

/** Null while there is no engine to control. */
export const getPlaybackControls = controls.current;
