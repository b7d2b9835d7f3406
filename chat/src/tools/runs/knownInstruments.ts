import { presetLabel } from "@corvane/editors/instruments";
import { ProjectOpError, type TrackRecord } from "@corvane/project-ops";

/** By run and track, the instrument that the agent has last seen there, or chosen itself. */
const knownInstruments = new Map<string, string>();

export const instrumentOf = ({ presetId, instrumentId }: TrackRecord): string => presetId || instrumentId || "none";

export function noteInstrument(runId: string | undefined, track: TrackRecord | undefined): void {
  if (runId && track) knownInstruments.set(`${runId}\n${track.id}`, instrumentOf(track));
}

/**
 * The user may choose another one while the agent works: what it has in mind belongs to the former. To be told isn't enough:
 * the same answer may hold more edits.
 */
export function refuseOtherInstrument(runId: string | undefined, track: TrackRecord): void {
  const known = knownInstruments.get(`${runId}\n${track.id}`);
  const instrument = instrumentOf(track);
  if (known === undefined || known === instrument) return;
  throw new ProjectOpError(
    `"${track.name}" plays "${presetLabel(instrument)}" now, no longer "${presetLabel(known)}": that was chosen since you looked, probably by the user. Nothing was done. Look at it with inspect_device before you edit it, and leave the user's choice unless they have asked for more.`,
    "INSTRUMENT_CHANGED",
  );
}
