/*
 * Translates the transport tool's input into the command that the port takes. Count-in is renamed,
 * an audition has its names resolved against the project as it is now, and other actions pass
 * unchanged.
 */
import { isClipAuditionInput, type SetTransportInput } from "@corvane/agent-contracts";
import { resolveClipByName, resolveTrackByName, unwrapNameResolution } from "@corvane/project-ops";
import type { TransportCommand } from "../../ports/agentTransport.ts";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";

const SHORTEST_AUDITION_BEATS = 0.25;

/** The agent knows tracks and clips by their names, the transport by their ids. */
export function toTransportCommand(input: SetTransportInput, port: ProjectToolPort): TransportCommand {
  if (input.action === "count_in") return { action: "countIn", enabled: input.enabled };
  if (input.action !== "audition") return input;
  const { tracks, clips } = buildToolProjectState(port.getSnapshot());
  if (isClipAuditionInput(input)) {
    const { id, trackId, startBeat, lengthBeats } = unwrapNameResolution(
      resolveClipByName(tracks, clips, input),
    ).entity;
    // A clip of 0.1 beats at beat 8 is auditioned from 8 to 8.25, a longer one to its own end.
    const endBeats = startBeat + Math.max(lengthBeats, SHORTEST_AUDITION_BEATS);
    return { action: "audition", clipId: id, trackId, startBeats: startBeat, endBeats };
  }
  const { startBeats, endBeats, trackName } = input;
  // A blank name counts as none, and the range then goes out without a trackId.
  const track = trackName?.trim() ? unwrapNameResolution(resolveTrackByName(tracks, trackName)).entity : undefined;
  return { action: "audition", ...(track && { trackId: track.id }), startBeats, endBeats };
}
