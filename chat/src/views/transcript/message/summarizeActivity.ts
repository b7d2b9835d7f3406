/*
 * Turns a run of message entries into one line of text. Tool calls are first sorted into a mutable
 * tally, which keeps track and clip keys in sets so that a key met twice counts once. Track ids
 * are then replaced by names where one is found, and last the tally is worded as phrases joined by
 * " · ". Calls whose result names no track or clip go to fallback counters, so that they can still
 * be mentioned.
 */
import { getToolDefinition, isRetiredToolName } from "@corvane/agent-contracts";
import {
  clipKeyOf,
  countOf,
  envelopeOf,
  listOf,
  presentText,
  type ResultData,
  recordOf,
  trackKeyOf,
} from "../../cards/resultData.ts";
import { retiredToolEntities } from "../../cards/retiredReadTools.ts";
import type { ActivityEntities } from "../../cards/toolCallCard.ts";
import { getToolCallCardEntry } from "../../cards/toolCallCardRegistry.ts";
import { isToolDisplayPart, type ToolDisplayPart, toolNameOf } from "./displayPart.ts";
import type { MessageEntry } from "./visibleEntries.ts";

/**
 * Filled in place while the entries are walked through. The project counts are totals that a
 * result reports, without keys, so they can't be merged into the sets.
 */
interface ActivityTally {
  readonly exploreTracks: Set<string>;
  readonly exploreClips: Set<string>;
  readonly editTracks: Set<string>;
  readonly editClips: Set<string>;
  /** Calls that don't tell what they were about. */
  inspectFallback: number;
  readFallback: number;
  editFallback: number;
  editsSettings: boolean;
  projectTrackCount: number;
  projectClipCount: number;
  thoughts: number;
  tools: number;
  others: number;
  /** Among the others. */
  failed: number;
  otherLabel?: string;
}

/**
 * "Edited 1 track · explored 3 tracks, 5 clips · 4 tools". Some tools call a track by its id and others by its name:
 * `nameOfTrack` makes one of the two.
 */
export function summarizeActivity(
  entries: readonly MessageEntry[],
  nameOfTrack: (id: string) => string | undefined = () => undefined,
): string {
  if (entries.length === 0) return "";
  const tally: ActivityTally = {
    exploreTracks: new Set(),
    exploreClips: new Set(),
    editTracks: new Set(),
    editClips: new Set(),
    inspectFallback: 0,
    readFallback: 0,
    editFallback: 0,
    editsSettings: false,
    projectTrackCount: 0,
    projectClipCount: 0,
    thoughts: 0,
    tools: 0,
    others: 0,
    failed: 0,
  };
  for (const { part } of entries) {
    if (part.type === "reasoning") tally.thoughts += 1;
    else if (isToolDisplayPart(part)) tallyTool(tally, part);
  }
  // This has to wait until all the entries are tallied and come before the sizes are read. With
  // "t1" named "Drums", the set {"t1", "Drums"} becomes {"Drums"} and counts as one track.
  for (const tracks of [tally.exploreTracks, tally.editTracks]) {
    // Walks through a copy, since the set itself changes inside the loop.
    for (const id of [...tracks]) {
      const name = nameOfTrack(id);
      if (name && tracks.delete(id)) tracks.add(name);
    }
  }
  return describeTally(tally);
}

/** Where the part of a summary begins that is read also in a narrow chat: what has failed, and the number of tools. */
export const endOfSummary = (summary: string): number => summary.search(/ · (?:[^·]* failed\b.*|[^·]*)$/);

/**
 * The order of the branches matters: an edit that failed, was canceled or was rejected matches
 * neither edit branch and ends up among the others, so it is never reported as edited.
 */
function tallyTool(tally: ActivityTally, part: ToolDisplayPart): void {
  const name = toolNameOf(part);
  // A stored type of just "tool-" leaves an empty name, and such a call isn't counted at all.
  if (!name) return;
  tally.tools += 1;
  const card = getToolDefinition(name)?.card;
  if (card?.kind === "inspect") {
    // An inspection that failed without data gives no entities and so lands in the fallback count,
    // not among the failed.
    if (!explore(tally, inspectedEntities(name, part.output))) tally.inspectFallback += 1;
  } else if (name === "edit_project" && !wayOfFailing(part)) tally.editsSettings = true;
  else if (card?.kind === "mutation" && !wayOfFailing(part)) tallyEdits(tally, part.output);
  else if (isRetiredToolName(name)) {
    if (!explore(tally, retiredToolEntities(name, part.output))) tally.readFallback += 1;
  } else {
    tally.others += 1;
    // A tool without a visible card goes by its raw name.
    const label = card && card.kind !== "hidden" ? card.label : name;
    const way = wayOfFailing(part);
    if (way === "failed") tally.failed += 1;
    // Each such call overwrites the label; that does no harm, because the label is read only when
    // there was exactly one.
    tally.otherLabel = [label, way].filter(Boolean).join(" ");
  }
}

/** Then nothing was edited, whatever the call was for. */
function wayOfFailing({ state, output }: ToolDisplayPart): "failed" | "canceled" | "rejected" | undefined {
  // Cancellation is looked at first, so a canceled call isn't called failed even if its state is
  // "output-error".
  const envelope = envelopeOf(output);
  if (envelope?.status === "canceled") return "canceled";
  if (recordOf(envelope?.error)?.code === "DESTRUCTIVE_OPERATION_REJECTED") return "rejected";
  return state === "output-error" || envelope?.status === "failure" ? "failed" : undefined;
}

function inspectedEntities(name: string, output: unknown): ActivityEntities {
  const data = recordOf(envelopeOf(output)?.data);
  if (!data) return {};
  // A tool's own card entry knows best what its result is about; without one, the usual places for
  // a track and a clip are tried. Keys that come out undefined are filtered out in explore.
  return (
    getToolCallCardEntry(name)?.entities?.(data) ?? { trackKeys: [trackKeyOf(data)], clipKeys: [clipKeyOf(data.clip)] }
  );
}

/** False when there was nothing to count. */
function explore(tally: ActivityTally, entities: ActivityEntities): boolean {
  const { trackKeys = [], clipKeys = [], projectTrackCount = 0, projectClipCount = 0 } = entities;
  const tracks = trackKeys.filter(isPresent);
  const clips = clipKeys.filter(isPresent);
  for (const key of tracks) tally.exploreTracks.add(key);
  for (const key of clips) tally.exploreClips.add(key);
  // Totals of the same project must not add up: two calls that both report 8 tracks still mean 8.
  tally.projectTrackCount = Math.max(tally.projectTrackCount, projectTrackCount);
  tally.projectClipCount = Math.max(tally.projectClipCount, projectClipCount);
  return tracks.length + clips.length > 0 || projectTrackCount > 0 || projectClipCount > 0;
}

function tallyEdits(tally: ActivityTally, output: unknown): void {
  const envelope = recordOf(output) ?? {};
  // A result without a data record is read as if it were the data itself.
  const data = recordOf(envelope.data) ?? envelope;
  const affected = (kind: string) =>
    listOf(envelope.affected)
      .map(recordOf)
      .filter((entity): entity is ResultData => entity?.kind === kind);
  const named = listOf(data.trackNames).filter(isPresent);
  // A list of names is the most exact source and shuts out the others, so that one track isn't
  // counted by name and again by id. The clips below follow the same rule with their selectors.
  const tracks = named.length > 0 ? named : [trackKeyOf(data), ...affected("track").map(({ id }) => presentText(id))];
  const selected = listOf(data.clipSelectors).map(clipKeyOf).filter(isPresent);
  const clips =
    selected.length > 0
      ? selected
      : [clipKeyOf(data), ...affected("clip").map((clip) => clipKeyOf(clip) ?? presentText(clip.id))];
  // Sizes are compared rather than keys counted. An edit that repeats a known key therefore raises
  // the fallback too, but describeTally ignores that number once any track or clip is known.
  const before = tally.editTracks.size + tally.editClips.size;
  for (const key of tracks.filter(isPresent)) tally.editTracks.add(key);
  for (const key of clips.filter(isPresent)) tally.editClips.add(key);
  if (tally.editTracks.size + tally.editClips.size === before) tally.editFallback += 1;
}

const isPresent = (key: unknown): key is string => presentText(key) !== undefined;

function describeTally(tally: ActivityTally): string {
  const { thoughts, tools, others, failed, otherLabel, inspectFallback, readFallback, editFallback } = tally;
  const hasEdits = tally.editTracks.size + tally.editClips.size > 0;
  // Edits that named nothing are each worded as one track: two of them give a track count of 2.
  const edited = [
    entityCounts(hasEdits ? tally.editTracks.size : editFallback, tally.editClips.size),
    tally.editsSettings && "project settings",
  ]
    .filter(Boolean)
    .join(", ");
  // The larger number wins, since the tracks looked at one by one are taken to be among the
  // project's total: 3 keys and a total of 8 give 8.
  const explored = entityCounts(
    Math.max(tally.exploreTracks.size, tally.projectTrackCount),
    Math.max(tally.exploreClips.size, tally.projectClipCount),
  );
  const uncounted = counts([inspectFallback, "inspect"], [readFallback, "read"]);
  // Thoughts are mentioned only when there is nothing else to tell.
  if (thoughts > 0 && !edited && !explored && !uncounted && others === 0) {
    return thoughts === 1 ? "Thought" : `${thoughts} thoughts`;
  }
  // A single other call is shown by its label, several by numbers: 3 others with 1 failed, and no
  // further tools, give "1 failed · 2 other · 3 tools". Uncounted reads and inspections appear
  // only when nothing explored could be counted.
  return [
    edited && `Edited ${edited}`,
    explored ? `${edited ? "explored" : "Explored"} ${explored}` : uncounted,
    ...(others === 1 && otherLabel
      ? [otherLabel]
      : [failed > 0 && `${failed} failed`, others > failed && `${others - failed} other`]),
    tools >= 2 && `${tools} tools`,
  ]
    .filter(Boolean)
    .join(" · ");
}

const entityCounts = (tracks: number, clips: number): string => counts([tracks, "track"], [clips, "clip"]);

/**
 * Pairs with a count of zero vanish, so the result is an empty string when there is nothing to
 * count, and callers test for that.
 */
const counts = (...pairs: readonly (readonly [count: number, noun: string])[]): string =>
  pairs
    .filter(([count]) => count > 0)
    .map(([count, noun]) => countOf(count, noun))
    .join(", ");
