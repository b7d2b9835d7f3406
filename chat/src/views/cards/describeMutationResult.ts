/*
 * Turns a call that changes the project into one summary line, plus a word on whether it can be
 * reverted. Outcomes other than success pass through from readToolCall. For a success,
 * summarizeMutation joins the names of what was changed, the number of changes and the revision.
 * The names come from the result's data first, and from the envelope's affected list where the
 * data has none.
 */
import { clipKeyOf, countOf, finiteNumber, listOf, presentText, type ResultData, recordOf } from "./resultData.ts";
import {
  readToolCall,
  type ToolCallResult,
  type ToolCardNames,
  type ToolCardOutcome,
  type ToolEnvelope,
  type ToolResultSummary,
  warningTextOf,
} from "./toolCardOutcome.ts";

export interface MutationPresentation extends ToolCardNames {
  /** What the card tells before all else. */
  readonly summary?: "musical" | "lanes";
}

type NameOfEntity = (id: string) => string | undefined;

/** Some tools say only by its id what they have changed: `nameOf` tells what that is called. */
export function describeMutationResult(
  presentation: MutationPresentation,
  call: ToolCallResult,
  nameOf: NameOfEntity = (id) => id,
): ToolCardOutcome<ToolResultSummary> {
  const outcome = readToolCall(presentation, call);
  if (outcome.kind !== "success") return outcome;
  const { envelope } = outcome;
  return {
    kind: "success",
    label: presentation.label,
    summary: summarizeMutation(envelope, presentation.summary, nameOf),
    warningText: warningTextOf(envelope),
    revertText: revertTextOf(recordOf(envelope.revert)?.supported),
  };
}

/**
 * Only a real boolean says anything; a result that is silent about reverting gets no text rather
 * than "not revertable".
 */
function revertTextOf(isSupported: unknown): string | undefined {
  if (typeof isSupported !== "boolean") return undefined;
  return isSupported ? " · revertable" : " · not revertable";
}

function summarizeMutation(
  envelope: ToolEnvelope,
  mode: MutationPresentation["summary"],
  nameOf: NameOfEntity,
): string {
  // Without a data record, the envelope itself is searched for the same fields.
  const data = recordOf(envelope.data) ?? envelope;
  // Comes before the revision and the names, so a change that still waits is not told as done.
  if (data.locallyApplied === false || data.queued === true) return withOperation("queued", data);
  const { length: changeCount } = listOf(envelope.changes);
  const revision = finiteNumber(data.resultingRevision) ?? finiteNumber(data.projectRevision);
  // Pieces that are false or empty drop out. With no names, two changes and revision 8, the line
  // is the count of changes followed by "rev 8".
  const pieces = [
    ...changedEntities(envelope, data, mode, nameOf),
    changeCount > 0 && countOf(changeCount, "change"),
    revision !== undefined && `rev ${revision}`,
  ].filter(Boolean);
  return pieces.length > 0 ? pieces.join(", ") : withOperation("committed", data);
}

const withOperation = (word: string, { clientOpId }: ResultData): string =>
  typeof clientOpId === "string" ? `${word} (${clientOpId})` : word;

/**
 * A musical summary replaces all names. In "lanes" mode the lanes stand alone, and tracks or clips
 * step in only when there are none; otherwise the lanes follow the names.
 */
function changedEntities(
  envelope: ToolEnvelope,
  data: ResultData,
  mode: MutationPresentation["summary"],
  nameOf: NameOfEntity,
): string[] {
  const musical = mode === "musical" && presentText(data.musicalSummary);
  if (musical) return [musical];
  // These names are not made distinct: two affected lanes that share a name count as two.
  const affectedNames = (kind: string) =>
    affected(envelope, kind).map(({ displayName, id }) => presentText(displayName) ?? nameOf(String(id)));
  const lanes = nameList(affectedNames("automationLane"), "lane");
  if (mode === "lanes" && lanes) return [lanes];
  // Clips are named only when no track is, so a change never lists both.
  const names =
    nameList(firstFilled(trackNames(data), affectedNames("track")), "track") ||
    nameList(firstFilled(clipNames(data), affectedNames("clip")), "clip");
  return mode === "lanes" ? [names] : [names, lanes];
}

const LISTED_NAMES = 3;

/** What has no name, since it is gone, still counts. */
function nameList(names: readonly (string | undefined)[], noun: string): string {
  // Three names with one undefined give a count of three and two names in brackets; four names
  // give the count alone.
  if (names.length === 0) return "";
  const count = countOf(names.length, noun);
  const known = names.filter((name) => name !== undefined);
  return names.length > LISTED_NAMES || known.length === 0 ? count : `${count} (${known.join(", ")})`;
}

/**
 * The single trackName matters only when the list of names yields nothing.
 */
const trackNames = (data: ResultData) => firstFilled(distinct(listOf(data.trackNames)), distinct([data.trackName]));

const clipNames = (data: ResultData) =>
  firstFilled(
    distinct(listOf(data.clipSelectors).map(clipKeyOf)),
    distinct(listOf(data.clipNames)),
    distinct([presentText(data.clipName) && clipKeyOf(data)]),
  );

const firstFilled = <Name>(...lists: readonly (readonly Name[])[]): readonly Name[] =>
  lists.find((names) => names.length > 0) ?? [];

const affected = (envelope: ToolEnvelope, kind: string): ResultData[] =>
  listOf(envelope.affected).flatMap((value) => {
    const entity = recordOf(value);
    return entity?.kind === kind ? [entity] : [];
  });

/**
 * Doubles go after presentText has run, so values that it makes equal count once, in the order
 * they first appear.
 */
const distinct = (names: readonly unknown[]): string[] => [
  ...new Set(names.map(presentText).filter((name) => name !== undefined)),
];
