/*
 * Turns the transport's state into what the agent is given. Fields are copied by name, so a new
 * one in the internal snapshot stays out until it is added here. The audition's ids are looked up
 * among the project's tracks and clips, while free text from errors, engine health and warnings
 * goes through sanitizeTransportMessage.
 */
import {
  type PublicTransportAudition,
  type PublicTransportSnapshot,
  SET_TRANSPORT_PUBLIC_ACTIONS,
} from "@corvane/agent-contracts";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { isOneOf, pickDefined } from "@corvane/sound-catalog";
import type { AgentTransportSnapshot } from "../../ports/agentTransport.ts";

type Entities = Pick<AgentProjectSnapshot["entities"], "tracks" | "clips">;

/** The transport as the agent may see it: with names in place of ids. */
export function toPublicTransport(transport: AgentTransportSnapshot, entities: Entities): PublicTransportSnapshot {
  const { error, engineHealth, warnings, lastRequestedAction } = transport;
  // Only this action is spelled differently on the two sides. What the public list doesn't hold
  // becomes null below.
  const action = lastRequestedAction === "countIn" ? "count_in" : lastRequestedAction;
  return {
    isPlaying: transport.isPlaying,
    playheadPosition: transport.playheadPosition,
    playbackStartPosition: transport.playbackStartPosition,
    isLooping: transport.isLooping,
    loopStart: transport.loopStart,
    loopEnd: transport.loopEnd,
    tempo: transport.tempo,
    countInActive: transport.countInActive,
    enginePlaying: transport.enginePlaying,
    ...pickDefined({
      playbackReadiness: transport.playbackReadiness,
      metronomeEnabled: transport.metronomeEnabled,
      countInEnabled: transport.countInEnabled,
      recordingStatus: transport.recordingStatus,
      monitorEnabled: transport.monitorEnabled,
    }),
    audition: toPublicAudition(transport.audition, entities),
    error: error && { code: error.code, message: sanitizeTransportMessage(error.message) },
    lastRequestedAction: isOneOf(SET_TRANSPORT_PUBLIC_ACTIONS, action) ? action : null,
    heardAudio: false,
    ...(engineHealth !== undefined && {
      engineHealth: engineHealth && {
        tone: engineHealth.tone,
        title: engineHealth.title,
        detail: sanitizeTransportMessage(engineHealth.detail),
      },
    }),
    ...(warnings?.length && {
      warnings: warnings.map(({ code, message }) => ({ code, message: sanitizeTransportMessage(message) })),
    }),
  };
}

interface Audition {
  readonly kind: "clip" | "range";
  readonly clipId?: string;
  readonly trackId?: string;
  readonly startBeats: number;
  readonly endBeats: number;
}

function toPublicAudition(audition: object | null, { tracks, clips }: Entities): PublicTransportAudition | null {
  if (!audition) return null;
  const { kind, clipId = "", trackId = "", startBeats, endBeats } = audition as Audition;
  const trackName = tracks.get(trackId)?.name;
  // A range needs no track, so a missing name is left out. A clip's audition has both names, with
  // a stand-by text where the lookup finds none.
  if (kind === "range") return { kind, ...(trackName && { trackName }), startBeats, endBeats };
  const clipName = clips.get(clipId)?.name || "Unknown clip";
  return { kind: "clip", trackName: trackName || "Unknown track", clipName, startBeats, endBeats };
}

const ID =
  /\b(?:[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}|(?:clip|track|project)[-_][a-z0-9_-]+)\b/gi;

/** Ids mean nothing to the agent, and it would hand them on to the user. */
export function sanitizeTransportMessage(message: string): string {
  // Line breaks have to go first: the dot in the next pattern doesn't match them.
  const text = message.replace(/\s+/g, " ").trim();
  // Tested before ids are masked: "clip-7 was not found" matches by its "clip", which "[id] was
  // not found" no longer has. The error code alone isn't enough, since the next line also wants
  // "not found" or "no longer".
  const isTargetGone = /\bclip\b.*was not found|AUDITION_TARGET_INVALID/i.test(text);
  if (isTargetGone && /not found|no longer/i.test(text)) {
    return "The audition target is no longer available in the active project.";
  }
  // "Cannot play track_12" becomes "Cannot play [id]". A blank message gets the general text.
  return text.replace(ID, "[id]") || "Transport command failed";
}
