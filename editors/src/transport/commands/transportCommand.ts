import type { NotesByTrack, PlaybackPlanNotesMode, TransportSnapshot } from "@corvane/playback/host";

/** All positions are in beats. */
export type TransportCommand =
  | PlayCommand
  | AuditionCommand
  | { readonly action: "stop" | "cancel" }
  | SeekCommand
  | LoopCommand
  | { readonly action: "metronome" | "countIn"; readonly enabled: boolean }
  | { readonly action: "tempo"; readonly tempo: number }
  | RefreshCommand;

export interface PlayCommand {
  readonly action: "play";
  /** Those of the project, unless they are given. */
  readonly notesByTrack?: NotesByTrack;
  readonly lengthBeats?: number;
  /** Not used while looping. */
  readonly startPositionBeats?: number;
  /** Goes on from there, also inside a loop. */
  readonly resumeAtBeats?: number;
  readonly stopAtEnd?: boolean;
  readonly runCountIn?: boolean;
  readonly playbackPlanNotesMode?: PlaybackPlanNotesMode;
  /** For when the end has been reached, and not for a stop. */
  readonly onComplete?: () => void;
  /** For when the engine gives the start up after the command has ended well. */
  readonly onStartFailed?: (result: TransportCommandResult) => void;
}

/** A clip, or everything in a range. */
export interface AuditionCommand {
  readonly action: "audition";
  readonly clipId?: string;
  readonly trackId?: string;
  readonly startBeats?: number;
  readonly endBeats?: number;
}

export interface SeekCommand {
  readonly action: "seek";
  readonly positionBeats: number;
  /** Null takes the marker away; without it, the marker goes along. */
  readonly playbackStartPosition?: number | null;
}

export interface LoopCommand {
  readonly action: "loop";
  readonly enabled?: boolean;
  readonly startBeats?: number;
  readonly endBeats?: number;
}

/** What plays has other notes now. */
export interface RefreshCommand {
  readonly action: "refresh";
  readonly notesByTrack: NotesByTrack;
  readonly lengthBeats?: number;
  readonly currentBeats?: number;
}

export type AuditionTarget =
  | {
      readonly kind: "clip";
      readonly clipId: string;
      readonly trackId: string;
      readonly startBeats: number;
      readonly endBeats: number;
    }
  | { readonly kind: "range"; readonly trackId?: string; readonly startBeats: number; readonly endBeats: number };

export type TransportErrorCode =
  | "CANCELLED"
  | "DISPOSED"
  | "ENGINE_UNAVAILABLE"
  | "ENGINE_PREP_FAILED"
  | "ENGINE_WARMING"
  | "TRANSPORT_START_FAILED"
  | "TRANSPORT_REFRESH_FAILED"
  | "TEMPO_UPDATE_FAILED"
  | "AUDITION_TARGET_INVALID";

export interface TransportError {
  readonly code: TransportErrorCode;
  readonly message: string;
}

export interface TransportWarning {
  readonly code:
    | "ENGINE_WARMING"
    | "EPHEMERAL_LOOP"
    | "NOTHING_THERE"
    | "PROJECT_SWITCH_TEARDOWN"
    | "RECORDINGS_LEFT_OUT";
  readonly message: string;
}

/** How every command ends. None is ever rejected. */
export interface TransportCommandResult extends Omit<TransportSnapshot, "returnPlayheadOnStop"> {
  readonly countInActive: boolean;
  readonly audition: AuditionTarget | null;
  /** Null while nothing is known of the engine. */
  readonly enginePlaying: boolean | null;
  readonly warnings: readonly TransportWarning[];
  readonly error: TransportError | null;
  readonly lastRequestedAction: TransportCommand["action"] | "teardown" | null;
  /** Nobody knows whether the user has listened. */
  readonly heardAudio: false;
}
