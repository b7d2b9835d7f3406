import { presetLabel } from "@corvane/editors/instruments";
import { ProjectOpError, type TrackRecord } from "@corvane/project-ops";
import type { ToolRunContext } from "../clientTool.ts";
import { Knowledge } from "./knowledge.ts";

type Answer = Pick<ToolRunContext, "runId" | "answerId">;

/** By run and track, the instrument that the agent has last seen there, or chosen itself. */
const knownInstruments = new Knowledge<string>();

const keyOf = (runId: string, trackId: string) => `${runId}\n${trackId}`;

export const instrumentOf = ({ presetId, instrumentId }: TrackRecord): string => presetId || instrumentId || "none";

export function noteSeenInstrument({ runId, answerId }: Answer, track: TrackRecord): void {
  if (runId) knownInstruments.told(keyOf(runId, track.id), answerId, instrumentOf(track));
}

/** `track`: as the agent's edit has left it. */
export function noteEditedInstrument(runId: string | undefined, track: TrackRecord | undefined): void {
  if (runId && track) knownInstruments.edited(keyOf(runId, track.id), () => instrumentOf(track));
}

/**
 * The user may choose another one while the agent works: what it has in mind belongs to the former. To be told isn't enough:
 * the same answer may hold more edits.
 */
export function refuseOtherInstrument({ runId, answerId }: Answer, track: TrackRecord): void {
  const known = runId && knownInstruments.get(keyOf(runId, track.id), answerId);
  const instrument = instrumentOf(track);
  if (!known || known === instrument) return;
  throw new ProjectOpError(
    `"${track.name}" plays "${presetLabel(instrument)}" now, no longer "${presetLabel(known)}": that was chosen since you looked, probably by the user. Nothing was done. Look at it with inspect_device before you edit it in a later answer, and leave the user's choice unless they have asked for more.`,
    "INSTRUMENT_CHANGED",
  );
}
