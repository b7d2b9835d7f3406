/*
 * Looks up one track by id for a tool, and gives either its record or a finished failure result
 * that the tool can return as it is.
 */
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { isProjectTrack } from "@corvane/page/project/read";
import type { TrackRecord } from "@corvane/project-ops";
import { failureToolResult } from "../results/inspectResult.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { viewOf } from "../toolProjectState.ts";
import type { InspectBegin } from "./inspectCall.ts";

/**
 * Checking ok tells the compiler which of the two fields is there.
 */
type InspectedTrack =
  { readonly ok: true; readonly track: TrackRecord } | { readonly ok: false; readonly result: ToolResultEnvelope };

/** The track that a tool is asked about by its id. */
export function findInspectedTrack(
  givenId: string | undefined,
  snapshot: AgentProjectSnapshot,
  { envelopeBase }: InspectBegin,
): InspectedTrack {
  // A missing id and one of blanks both become empty, which selects the other message below.
  const trackId = givenId?.trim() ?? "";
  const track = isProjectTrack(viewOf(snapshot), trackId) ? snapshot.entities.tracks.get(trackId) : undefined;
  if (track) return { ok: true, track };
  const code = "ENTITY_NOT_FOUND";
  const message = trackId ? `Track not found: ${trackId}` : "trackId is required.";
  // A missing id is told as the error alone, since there is no entity to warn about.
  const warnings = trackId ? [{ code, message }] : [];
  return { ok: false, result: failureToolResult({ code, message, retryable: false }, envelopeBase, { warnings }) };
}
