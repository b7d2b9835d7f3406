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

export function describeMutationResult(
  presentation: MutationPresentation,
  call: ToolCallResult,
): ToolCardOutcome<ToolResultSummary> {
  const outcome = readToolCall(presentation, call);
  if (outcome.kind !== "success") return outcome;
  const { envelope } = outcome;
  return {
    kind: "success",
    label: presentation.label,
    summary: summarizeMutation(envelope, presentation.summary),
    warningText: warningTextOf(envelope),
    revertText: revertTextOf(recordOf(envelope.revert)?.supported),
  };
}

function revertTextOf(isSupported: unknown): string | undefined {
  if (typeof isSupported !== "boolean") return undefined;
  return isSupported ? " · revertable" : " · not revertable";
}

function summarizeMutation(envelope: ToolEnvelope, mode: MutationPresentation["summary"]): string {
  const data = recordOf(envelope.data) ?? envelope;
  if (data.locallyApplied === false || data.queued === true) return withOperation("queued", data);
  const { length: changeCount } = listOf(envelope.changes);
  const revision = finiteNumber(data.resultingRevision) ?? finiteNumber(data.projectRevision);
  const pieces = [
    ...changedEntities(envelope, data, mode),
    changeCount > 0 && countOf(changeCount, "change"),
    revision !== undefined && `rev ${revision}`,
  ].filter(Boolean);
  return pieces.length > 0 ? pieces.join(", ") : withOperation("committed", data);
}

const withOperation = (word: string, { clientOpId }: ResultData): string =>
  typeof clientOpId === "string" ? `${word} (${clientOpId})` : word;

function changedEntities(envelope: ToolEnvelope, data: ResultData, mode: MutationPresentation["summary"]): string[] {
  const musical = mode === "musical" && presentText(data.musicalSummary);
  if (musical) return [musical];
  const lanes = nameList(distinct(affected(envelope, "automationLane").map(({ id }) => id)), "lane");
  if (mode === "lanes" && lanes) return [lanes];
  const names = nameList(trackNames(envelope, data), "track") || nameList(clipNames(envelope, data), "clip");
  return mode === "lanes" ? [names] : [names, lanes];
}

const LISTED_NAMES = 3;

function nameList(names: readonly string[], noun: string): string {
  if (names.length === 0) return "";
  const count = countOf(names.length, noun);
  return names.length > LISTED_NAMES ? count : `${count} (${names.join(", ")})`;
}

function trackNames(envelope: ToolEnvelope, data: ResultData): string[] {
  return firstFilled(
    () => listOf(data.trackNames),
    () => [data.trackName],
    () => affectedNames(envelope, "track"),
  );
}

function clipNames(envelope: ToolEnvelope, data: ResultData): string[] {
  return firstFilled(
    () => listOf(data.clipSelectors).map(clipKeyOf),
    () => listOf(data.clipNames),
    () => [presentText(data.clipName) && clipKeyOf(data)],
    () => affectedNames(envelope, "clip"),
  );
}

function firstFilled(...sources: readonly (() => readonly unknown[])[]): string[] {
  for (const source of sources) {
    const names = distinct(source());
    if (names.length > 0) return names;
  }
  return [];
}

const affectedNames = (envelope: ToolEnvelope, kind: string) =>
  affected(envelope, kind).map(({ displayName, id }) => presentText(displayName) ?? id);

const affected = (envelope: ToolEnvelope, kind: string): ResultData[] =>
  listOf(envelope.affected).flatMap((value) => {
    const entity = recordOf(value);
    return entity?.kind === kind ? [entity] : [];
  });

const distinct = (names: readonly unknown[]): string[] => [
  ...new Set(names.map(presentText).filter((name) => name !== undefined)),
];
