import type { ChatAttachmentData, ImportAttachmentInput } from "@corvane/agent-contracts";
import { resolveMeter } from "@corvane/midi-shared";
import type { ImportBasis, ImportOpsBuilder } from "@corvane/page/project/edit";
import { type EngineProjectSnapshot, isAudioTrack, resolveTrackByName } from "@corvane/project-ops";
import { ImportAttachmentError } from "../../results/toolError.ts";
import type { ToolError } from "../../results/toolResultEnvelope.ts";
import { invalidInput } from "./resolveToolAttachment.ts";

/** What an attachment becomes in the project, and what the agent is told of it. */
interface AttachmentImport {
  readonly builder: ImportOpsBuilder;
  readonly data: object;
  /** Of what the project couldn't take over. */
  readonly notices?: readonly string[];
}

/** The project as the import finds it; its focused track has the new ones below it. */
interface AttachmentImportBasis extends ImportBasis {
  readonly state: EngineProjectSnapshot;
  readonly focusedTrackId: string | null;
}

/** Asked for anew when the project has changed, so it does nothing but plan. */
export type PlanAttachmentImport = (basis: AttachmentImportBasis) => AttachmentImport;

export function attachmentImportBasis(
  state: EngineProjectSnapshot,
  focusedTrackId: string | null,
): AttachmentImportBasis {
  const { projectId, project, tracks, clips } = state;
  return {
    state,
    focusedTrackId,
    projectId,
    metadata: project,
    trackOrder: tracks.map(({ id }) => id),
    tracks: new Map(tracks.map((track) => [track.id, track])),
    clips: new Map(clips.map((clip) => [clip.id, clip])),
  };
}

export type AttachmentDestination =
  | { readonly kind: "into-track"; readonly trackId: string }
  | { readonly kind: "new-track"; readonly belowTrackId: string | null };

/** Why the named track can't take the file, if it can't. */
export function attachmentTrackCheck(
  { kind, fileName }: ChatAttachmentData,
  { trackName }: Pick<ImportAttachmentInput, "trackName">,
  { tracks }: Pick<EngineProjectSnapshot, "tracks">,
): { readonly trackId?: string } | { readonly error: ToolError } {
  if (trackName === undefined) return {};
  const named = resolveTrackByName(tracks, trackName);
  if (!named.ok) return { error: { code: named.code, message: named.message, retryable: false } };
  const track = named.entity;
  if (isAudioTrack(track) === (kind === "audio")) return { trackId: track.id };
  const [is, wanted] = kind === "audio" ? ["a MIDI", "an audio"] : ["an audio", "a MIDI"];
  const message = `"${track.name}" is ${is} track, so ${fileName} can't go on it. Pick ${wanted} track or add a new one.`;
  return { error: invalidInput(message) };
}

export function attachmentDestination(
  attachment: ChatAttachmentData,
  input: ImportAttachmentInput,
  { state, focusedTrackId }: AttachmentImportBasis,
): AttachmentDestination {
  const check = attachmentTrackCheck(attachment, input, state);
  if ("error" in check) throw new ImportAttachmentError(check.error);
  return check.trackId
    ? { kind: "into-track", trackId: check.trackId }
    : { kind: "new-track", belowTrackId: focusedTrackId };
}

/** "bar 5", or "beat 17.5" where no bar begins. */
export function importPositionText(startBeat: number, timeSignature: string): string {
  const bar = startBeat / resolveMeter(timeSignature).absoluteUnitsPerBar + 1;
  return Number.isInteger(bar) ? `bar ${bar}` : `beat ${Number(startBeat.toFixed(3))}`;
}
