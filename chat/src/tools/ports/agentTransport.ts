/*
 * Takes the agent's transport commands to whichever transport is currently set, and turns the
 * answer into a snapshot the agent can read. A command is stripped to the fields its action knows
 * before it is run. Without a transport a command fails, while reading the state still works from
 * the playback store. The snapshot adds what the transport's answer lacks: the project, its
 * generation, the recording status and the armed tracks.
 */
import { selectionStore } from "@corvane/page/appState";
import { getWorkingAppView } from "@corvane/page/project/core";
import { getWorkingGeneration, listRecordArmedTrackIds } from "@corvane/page/project/read";
import { createCurrentValue } from "@corvane/page/store";
import {
  buildTransportSnapshot,
  type EngineHealth,
  type PlaybackReadiness,
  transportStore,
} from "@corvane/playback/host";
import type { WorkingGeneration } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";

/** What the agent may ask of the transport. */
export type TransportCommand =
  | { readonly action: "play"; readonly startPositionBeats?: number; readonly stopAtEnd?: boolean }
  | { readonly action: "stop" | "cancel" }
  | { readonly action: "seek"; readonly positionBeats: number; readonly playbackStartPosition?: number | null }
  | { readonly action: "loop"; readonly enabled?: boolean; readonly startBeats?: number; readonly endBeats?: number }
  | {
      readonly action: "audition";
      readonly clipId?: string;
      readonly trackId?: string;
      readonly startBeats?: number;
      readonly endBeats?: number;
    }
  | { readonly action: "metronome" | "countIn"; readonly enabled: boolean };

interface Notice {
  readonly code: string;
  readonly message: string;
}

/** The transport's state, as a command answers it. */
export interface TransportCommandResult {
  readonly isPlaying: boolean;
  readonly playbackReadiness: PlaybackReadiness;
  readonly playheadPosition: number;
  /**
   * A seek may carry null here too, and null is kept apart from a field that was left out.
   */
  readonly playbackStartPosition: number | null;
  readonly isLooping: boolean;
  readonly loopStart: number;
  readonly loopEnd: number;
  readonly tempo: number;
  readonly metronomeEnabled: boolean;
  readonly countInEnabled: boolean;
  readonly countInActive: boolean;
  readonly audition: object | null;
  readonly engineHealth: EngineHealth | null;
  /**
   * Null as long as no command has been answered, since the store's state alone doesn't fill it
   * in.
   */
  readonly enginePlaying: boolean | null;
  readonly warnings: readonly Notice[];
  readonly error: Notice | null;
  readonly lastRequestedAction: string | null;
}

export type RecordingStatus = "idle" | "starting" | "count-in" | "recording" | "committing";

/** Whoever runs the transport's commands. */
export interface AgentTransport {
  /** Null before the first command. */
  snapshot(): TransportCommandResult | null;
  run(command: TransportCommand): Promise<TransportCommandResult>;
  recordingStatus(): RecordingStatus;
}

/**
 * Empty until a transport is set, so the readers below allow for there being none.
 */
export const agentTransport = createCurrentValue<AgentTransport>();

/**
 * Warnings are taken out of the base type because they are required there and optional here: an
 * empty list is left out of the snapshot.
 */
export interface AgentTransportSnapshot extends Omit<TransportCommandResult, "warnings"> {
  /** Empty when no project is open. */
  readonly projectId: string;
  readonly workingGeneration: WorkingGeneration;
  /** Nobody knows whether the user has listened. */
  readonly heardAudio: false;
  /**
   * Reads "idle" when no transport is set.
   */
  readonly recordingStatus: RecordingStatus;
  /**
   * Left out unless the store holds a real boolean, so a missing value isn't mistaken for "off".
   */
  readonly monitorEnabled?: boolean;
  /**
   * Sorted, so the same armed tracks give the same list whatever order the project has them in.
   */
  readonly armedTrackIds: readonly string[];
  readonly warnings?: readonly Notice[];
}

/**
 * Falls back to the store in two cases: no transport is set, or the one that is set has not run a
 * command yet. The fields the store can't answer then get null, false or an empty list.
 */
export const currentTransportResult = (): TransportCommandResult =>
  agentTransport.current()?.snapshot() ?? {
    ...buildTransportSnapshot(transportStore.getState(), getWorkingAppView()),
    countInActive: false,
    audition: null,
    enginePlaying: null,
    warnings: [],
    error: null,
    lastRequestedAction: null,
  };

export async function runAgentTransportCommand(command: TransportCommand): Promise<TransportCommandResult> {
  const transport = agentTransport.current();
  // Checked before the cursor is touched, so a command that can't run leaves the selection as it
  // was.
  if (!transport) throw new Error("The transport is not available yet.");
  // Comes before the run, so the arrangement cursor has been left by the time the playhead moves.
  if (command.action === "seek") selectionStore.getState().leaveArrangementCursor("isLeft");
  return transport.run(normalizeTransportCommand(command));
}

const COMMAND_FIELDS: Readonly<Record<string, readonly string[]>> = {
  play: ["startPositionBeats", "stopAtEnd"],
  stop: [],
  seek: ["positionBeats", "playbackStartPosition"],
  loop: ["enabled", "startBeats", "endBeats"],
  audition: ["clipId", "trackId", "startBeats", "endBeats"],
  metronome: ["enabled"],
  countIn: ["enabled"],
  cancel: [],
};

/** The transport takes more than the agent may send: callbacks, and notes of its own. */
export function normalizeTransportCommand(command: TransportCommand): TransportCommand {
  // The own-property check matters for an action such as "constructor": a plain lookup would find
  // an inherited function instead of a list of fields.
  const fields = Object.hasOwn(COMMAND_FIELDS, command.action) ? COMMAND_FIELDS[command.action] : undefined;
  // An action without an entry goes on unchanged, for the transport to deal with.
  if (!fields) return command;
  // Drops undefined but keeps null, false and 0. A seek with positionBeats 8,
  // playbackStartPosition null and a callback comes out with the first two fields and its action.
  const kept = Object.entries(command).filter(([name, value]) => fields.includes(name) && value !== undefined);
  return { action: command.action, ...Object.fromEntries(kept) } as TransportCommand;
}

/**
 * Names each field instead of spreading the result, so anything more that a transport puts into
 * its answer stays out. Audition, error, engine health and warnings are copied into new objects,
 * so changing their fields in the snapshot doesn't reach the transport's own.
 */
export function toAgentTransportSnapshot(result: TransportCommandResult): AgentTransportSnapshot {
  // Read once, so the project id, the generation and the armed tracks all describe the same view.
  const view = getWorkingAppView();
  const { monitorEnabled } = transportStore.getState();
  const { engineHealth, warnings } = result;
  return {
    projectId: view.projectId,
    workingGeneration: getWorkingGeneration(view),
    isPlaying: result.isPlaying,
    playbackReadiness: result.playbackReadiness,
    playheadPosition: result.playheadPosition,
    playbackStartPosition: result.playbackStartPosition,
    isLooping: result.isLooping,
    loopStart: result.loopStart,
    loopEnd: result.loopEnd,
    tempo: result.tempo,
    metronomeEnabled: result.metronomeEnabled,
    countInEnabled: result.countInEnabled,
    countInActive: result.countInActive,
    audition: result.audition && { ...result.audition },
    enginePlaying: result.enginePlaying,
    error: result.error && { ...result.error },
    lastRequestedAction: result.lastRequestedAction,
    heardAudio: false,
    recordingStatus: agentTransport.current()?.recordingStatus() ?? "idle",
    ...pickDefined({ monitorEnabled: typeof monitorEnabled === "boolean" ? monitorEnabled : undefined }),
    armedTrackIds: listRecordArmedTrackIds(view).toSorted(),
    engineHealth: engineHealth && {
      tone: engineHealth.tone,
      title: engineHealth.title,
      detail: engineHealth.detail,
    },
    ...(warnings.length > 0 && { warnings: warnings.map((warning) => ({ ...warning })) }),
  };
}
