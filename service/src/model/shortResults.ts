import {
  CANCELLED_TOOL_ERROR_TEXT,
  isCompactionSummaryMessage,
  isDeclinedMediaRequest,
} from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import type { UIMessage } from "ai";
import { withUndoneTurns } from "./condensedTurns.ts";

/** What the studio's page keeps with a result to show it and to take it back. */
const PAGE_FIELDS = new Set(["runId", "stepId", "operationIds", "affected", "revert"]);
const PAGE_DATA_FIELDS = new Set([
  ...["projectId", "clientOpId", "localOperationId", "outboxOperationId", "sync", "sourceDiff", "tool"],
  ...["baseRevision", "projectRevision", "resultingRevision", "idempotent", "locallyApplied"],
]);

/**
 * The message with its tools' results as a model reads them. `takenBack` are the changes that the user has undone since:
 * a result goes on saying that its change succeeded.
 */
export function withShortResults(message: UIMessage, takenBack: ReadonlySet<string>): UIMessage {
  if (isCompactionSummaryMessage(message)) return withUndoneTurns(message, takenBack);
  if (message.role !== "assistant") return message;
  const parts = message.parts.map((part) => {
    if ("errorText" in part && part.errorText === CANCELLED_TOOL_ERROR_TEXT) return { ...part, errorText: BROKEN_OFF };
    if ("errorText" in part && part.errorText?.includes(UNREADABLE_CALL)) {
      return { ...part, input: {}, errorText: whyUnreadable(part.errorText) };
    }
    return "output" in part && isRecord(part.output) ? { ...part, output: shortResult(part.output, takenBack) } : part;
  });
  return { ...message, parts: parts as UIMessage["parts"] };
}

/** The studio may have been closed, or the turn stopped, after the change was stored and before its result was. */
const BROKEN_OFF =
  "Broken off before the result was known. The change may be in the project: look there before you make it again.";

const UNREADABLE_CALL = "AI_JSONParseError";
/** The error itself quotes the whole call, which is mostly too long already. */
const CUT_CALL =
  "This call ended in the middle, so nothing was done; what you had written is left out here. It was probably too long for one reply: write less in each call, such as eight bars.";

/** Who writes a comma too many would go on with shorter calls that have it as well. */
function whyUnreadable(errorText: string): string {
  const [, input = "", fault = ""] = errorText.match(/Text: (.*)\.\nError message: (.*)/s) ?? [];
  const position = Number(fault.match(/at position (\d+)/)?.[1] ?? 0);
  const isWhole = fault !== "" && position < input.length && !/Unterminated|Unexpected end/.test(fault);
  return isWhole
    ? `This call's input isn't valid JSON, so nothing was done: ${fault}. Write it again as one JSON object, without anything around it.`
    : CUT_CALL;
}

function shortResult(result: Record<string, unknown>, takenBack: ReadonlySet<string>): object {
  const { data, changes, operationIds } = result;
  const isTakenBack = Array.isArray(operationIds) && operationIds.some((id) => takenBack.has(id));
  return {
    // First: a summary is made of the beginnings.
    ...(isTakenBack && { takenBack: "The user has undone this change since. It is no longer in the project." }),
    ...(isDeclinedMediaRequest(result) && { declined: "The user said no. Go on without it, or ask what they want." }),
    ...without(result, PAGE_FIELDS),
    ...(isRecord(data) && { data: shortData(data) }),
    ...(Array.isArray(changes) && { changes: shortChanges(changes) }),
  };
}

function shortData(data: Record<string, unknown>): object {
  const { trackNames, clipNames, clipSelectors, musicalSummary, ...told } = without(data, PAGE_DATA_FIELDS);
  // The lists name the same clips once more.
  const lists = "trackName" in told ? [] : Object.entries({ trackNames, clipSelectors });
  const filled = lists.filter(([, names]) => Array.isArray(names) && names.length > 0);
  // Of an edit of notes it only counts the characters.
  const isAboutMusic = typeof musicalSummary === "string" && !("sourceDiff" in data);
  return plainNumbers({
    ...told,
    ...(isAboutMusic && { musicalSummary }),
    ...Object.fromEntries(filled),
  }) as object;
}

/** `{ "effects.reverb.wet": 0.3 }` */
function shortChanges(changes: readonly unknown[]): object {
  const told = changes.flatMap((change) => {
    if (!isRecord(change) || typeof change.path !== "string" || change.path.endsWith(".version")) return [];
    return [[change.path.replace(/^tracks\.[^.]+\./, ""), withPointCounts(change.after ?? null)]];
  });
  return Object.fromEntries(told);
}

function withPointCounts(value: unknown): unknown {
  if (Array.isArray(value)) {
    return value.some((each) => isRecord(each) && "timeBeats" in each) ? `${value.length} points` : value;
  }
  return isRecord(value) && "points" in value ? { ...value, points: withPointCounts(value.points) } : value;
}

/** Measurements come as `{ value, unit, method }`; inspect_audio says which unit each has. */
function plainNumbers(value: unknown): unknown {
  if (Array.isArray(value)) return bandEnergies(value) ?? value.map(plainNumbers);
  if (!isRecord(value)) return value;
  const { value: measured, unit, method, ...others } = value;
  if (typeof unit === "string" && "value" in value && Object.keys(others).length === 0) return measured;
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, plainNumbers(each)]));
}

/** `{ "sub": -28.3, "bass": -26.8 }` */
function bandEnergies(values: readonly unknown[]): object | undefined {
  const bands = values.flatMap((band) =>
    isRecord(band) && typeof band.id === "string" && isRecord(band.energy) ? [[band.id, band.energy.value]] : [],
  );
  return bands.length > 0 && bands.length === values.length ? Object.fromEntries(bands) : undefined;
}

const without = (record: Record<string, unknown>, fields: ReadonlySet<string>) =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !fields.has(name)));
