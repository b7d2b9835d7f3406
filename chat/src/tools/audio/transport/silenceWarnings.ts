/*
 * Looks for a reason why what was just started can't be heard, and words it for the agent. The
 * causes are tried from the widest to the narrowest: the master, the whole song, a long rest
 * ahead, then instruments that aren't downloaded. The first one found is returned alone, so the
 * list holds one warning at most.
 */
import { listUnheardTrackIds } from "@corvane/agent";
import { isFaderDown, isLaneHeard, listMasterAutomationLanes } from "@corvane/editors/automation";
import { getProjectSamplerInstrumentStatus } from "@corvane/editors/transport";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { masterVolumeDbToGain } from "@corvane/project-ops";
import { isSilentIn } from "../../edit/silencedClips.ts";
import type { AgentTransportSnapshot, TransportCommand } from "../../ports/agentTransport.ts";

/** A rest of some bars is heard as one. */
const LONG_REST_BEATS = 16;

/** Says where nothing is heard of what has begun to play. An audition of silent tracks doesn't begin at all. */
export function silenceWarnings(
  command: TransportCommand,
  transport: AgentTransportSnapshot,
  project: AgentProjectSnapshot,
): readonly { readonly code: string; readonly message: string }[] {
  if (isMasterDown(project)) return [MASTER_IS_DOWN];
  const heard = heardTrackIds(project);
  // The song's own checks are for play only, while the master and the instruments matter to an
  // audition too.
  if (command.action === "play" && heard) {
    const silence = heard.length === 0 ? SONG_IS_SILENT : findRest(heard, transport, project);
    if (silence) return [silence];
  }
  // An audition on a named track is checked for that track alone, everything else for all tracks
  // that are heard.
  const { missing } = getProjectSamplerInstrumentStatus(
    command.action === "audition" && command.trackId ? [command.trackId] : (heard ?? []),
  );
  if (missing.length === 0) return [];
  const names = missing.map(({ displayName }) => displayName).join(", ");
  const message = `Not downloaded: ${names}. What is to play with it stays silent until the user has downloaded it in "Manage instruments": tell them.`;
  return [{ code: "INSTRUMENTS_MISSING", message }];
}

const MASTER_IS_DOWN = {
  code: "MASTER_IS_DOWN",
  message: "Nothing is heard: the master's volume is all the way down. Raise it with edit_project.",
};

/** A lane with points takes the fader's place. */
const isMasterDown = (project: AgentProjectSnapshot): boolean =>
  masterVolumeDbToGain(project.masterVolumeDb) === 0 &&
  !listMasterAutomationLanes(project).some(({ lane }) => isLaneHeard(lane));

const SONG_IS_SILENT = {
  code: "SONG_IS_SILENT",
  message:
    "Nothing is heard: every track with clips is muted, outside the solo, or has its fader all the way down. edit_tracks changes that.",
};

/** Without a place, the song plays from the playhead, which may stand where the user has last clicked. */
function findRest(
  trackIds: readonly string[],
  { playheadPosition: from, isLooping, loopStart, loopEnd }: AgentTransportSnapshot,
  { entities }: AgentProjectSnapshot,
) {
  // A playhead before the loop counts as inside: with a loop from 8 to 16, beat 4 looks at 8 to
  // 16, but beat 20 looks at everything after it.
  const isInLoop = isLooping && from < loopEnd;
  const [start, until] = isInLoop ? [loopStart, loopEnd] : [from, Number.POSITIVE_INFINITY];
  const lanes = [...entities.automationLanes.values()];
  const parts = [...entities.clips.values()].flatMap((clip) => {
    // Clips are cut to the stretch that will play, so lanes are judged on that part alone. From
    // beat 10, a clip from 8 to 16 becomes 6 beats at 10; one that ended earlier has no length
    // left and drops out.
    const startBeat = Math.max(start, clip.startBeat);
    const lengthBeats = Math.min(until, clip.startBeat + clip.lengthBeats) - startBeat;
    return trackIds.includes(clip.trackId) && lengthBeats > 0 ? { ...clip, startBeat, lengthBeats } : [];
  });
  const played = parts.filter((part) => !lanes.some((lane) => isSilentIn(lane, part)));
  // With no parts this is Infinity, which passes for an endless rest.
  const next = Math.min(...played.map(({ startBeat }) => startBeat));
  // From beat 4, a next part at 19 is near enough, but one at 20 brings the warning. In a loop one
  // audible part suffices, since it comes round again.
  if (next - from < LONG_REST_BEATS || (isInLoop && played.length > 0)) return undefined;
  const place = isInLoop
    ? `in the loop from beat ${loopStart} to ${loopEnd}, which is on`
    : `from beat ${Math.floor(from)} ${next === Number.POSITIVE_INFINITY ? "on" : `to ${next}`}, where the song plays now`;
  const why =
    parts.length > played.length ? "volume lanes are silent there, so edit their points" : "no clip lies there";
  const remedy = isInLoop ? "Switch the loop off" : "Name another startPositionBeats";
  return { code: "NOTHING_THERE", message: `Nothing is heard ${place}: ${why}. ${remedy}.` };
}

/** None where no track has clips. */
function heardTrackIds({ entities }: AgentProjectSnapshot): string[] | undefined {
  const tracks = [...entities.tracks.values()];
  const unheard = new Set(listUnheardTrackIds(tracks));
  const filled = new Set(entities.clips.values().map(({ trackId }) => trackId));
  const played = tracks.filter(({ id }) => filled.has(id));
  // Not the same as an empty list, which means that there are clips but none of their tracks is
  // heard, and makes silenceWarnings report a silent song.
  if (played.length === 0) return undefined;
  return played.flatMap((track) =>
    unheard.has(track.id) || isFaderDown(track, entities.automationLanes.values()) ? [] : track.id,
  );
}
