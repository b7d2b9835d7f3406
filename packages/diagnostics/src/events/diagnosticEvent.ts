import { DIAGNOSTIC_EVENT_NAMES, DIAGNOSTIC_EVENT_SPECS, type DiagnosticEventName } from "./diagnosticEventSpecs.ts";
import { diagnosticIdentifier as identifier } from "./identifier.ts";
import { anything, oneOf, type Schema, schema, strictRecord, textLike, truth, where } from "./schema.ts";

export const DIAGNOSTIC_SCHEMA_VERSION = 1;
/** Room for the largest valid event: a full context and a summary of contract issues. */
export const MAX_DIAGNOSTIC_EVENT_BYTES = 16_384;

const FALLBACK_MESSAGE = "Invalid diagnostic event";

export const contextSchema = strictRecord(
  {},
  {
    sessionId: identifier,
    traceId: identifier,
    requestId: identifier,
    runId: identifier,
    projectId: identifier,
    chatId: identifier,
    toolCallId: identifier,
    clientOpId: identifier,
    invocationId: identifier,
  },
);

export const diagnosticErrorSchema = strictRecord(
  { code: textLike(/^[A-Z][A-Z0-9_]{0,63}$/, "Invalid diagnostic error code") },
  { recoverable: truth },
);

export const eventEnvelopeSchema = strictRecord(
  {
    schemaVersion: oneOf(DIAGNOSTIC_SCHEMA_VERSION),
    timestamp: where<string>(isTimestamp, "Expected a UTC date-time with milliseconds"),
    event: oneOf(...DIAGNOSTIC_EVENT_NAMES),
    level: oneOf("info", "warn", "error"),
    service: oneOf("studio", "ravo-api", "ravo-agent", "ravo-desktop"),
  },
  { context: contextSchema, attributes: anything, error: anything },
);

type ValueOf<S> = S extends Schema<infer T> ? T : never;
type SpecOf<Name extends DiagnosticEventName> = (typeof DIAGNOSTIC_EVENT_SPECS)[Name];
type AttributesOf<Name extends DiagnosticEventName> = ValueOf<SpecOf<Name>["attributes"]>;

export type DiagnosticContext = ValueOf<typeof contextSchema>;
type DiagnosticError = ValueOf<typeof diagnosticErrorSchema>;
type DiagnosticService = ValueOf<typeof eventEnvelopeSchema>["service"];

type Particulars<Name extends DiagnosticEventName> = {
  event: Name;
  service: DiagnosticService;
  context?: DiagnosticContext;
} & (Record<string, never> extends AttributesOf<Name>
  ? { attributes?: AttributesOf<Name> }
  : { attributes: AttributesOf<Name> }) &
  (SpecOf<Name>["error"] extends "required" ? { error: DiagnosticError } : { error?: undefined });

/** What a producer says; version, time and level are added to it. */
export type DiagnosticEventInput<Name extends DiagnosticEventName = DiagnosticEventName> = {
  [Each in Name]: Particulars<Each> & { timestamp?: string };
}[Name];

/** One thing that happened. It holds no free text, so it is stored and sent as it is. */
export type DiagnosticEvent<Name extends DiagnosticEventName = DiagnosticEventName> = {
  [Each in Name]: Particulars<Each> & { schemaVersion: number; timestamp: string; level: SpecOf<Each>["level"] };
}[Name];

export function createDiagnosticEvent<Name extends DiagnosticEventName>(
  input: DiagnosticEventInput<Name>,
): DiagnosticEvent<Name> {
  const { timestamp = new Date().toISOString(), event, service, context, attributes, error } = input;
  return parseDiagnosticEvent({
    schemaVersion: DIAGNOSTIC_SCHEMA_VERSION,
    timestamp,
    event,
    level: DIAGNOSTIC_EVENT_SPECS[event]?.level,
    service,
    context,
    attributes,
    error,
  }) as DiagnosticEvent<Name>;
}

export function parseDiagnosticEvent(input: unknown): DiagnosticEvent {
  return parseWithinSize(input);
}

export function safeParseDiagnosticEvent(
  input: unknown,
): { success: true; data: DiagnosticEvent } | { success: false; error: Error } {
  try {
    return { success: true, data: parseWithinSize(input) };
  } catch (error) {
    return { success: false, error: error instanceof Error ? error : new Error(FALLBACK_MESSAGE) };
  }
}

export function serializeDiagnosticEvent(input: unknown): string {
  return JSON.stringify(parseWithinSize(input));
}

/** For events that are members of other records. */
export const diagnosticEventSchema: Schema<DiagnosticEvent> = schema((value, report) => {
  const result = safeParseDiagnosticEvent(value);
  if (result.success) return result.data;
  report(result.error.message || FALLBACK_MESSAGE);
  return value as DiagnosticEvent;
});

function parseWithinSize(input: unknown): DiagnosticEvent {
  assertWithinSize(input);
  const envelope = eventEnvelopeSchema.parse(input);
  const { schemaVersion, timestamp, event, level, service, context, error } = envelope;
  const spec = DIAGNOSTIC_EVENT_SPECS[event];
  if (level !== spec.level) throw new Error(`Invalid level for ${event}`);

  const attributes = spec.attributes.parse(envelope.attributes === undefined ? {} : envelope.attributes);
  if (spec.error === "required" && error === undefined) throw new Error(`Missing diagnostic error for ${event}`);
  if (spec.error === "forbidden" && error !== undefined) throw new Error(`Unexpected diagnostic error for ${event}`);
  return {
    schemaVersion,
    timestamp,
    event,
    level,
    service,
    ...(context && { context }),
    ...(Object.keys(attributes).length > 0 && { attributes }),
    ...(error !== undefined && { error: diagnosticErrorSchema.parse(error) }),
  } as DiagnosticEvent;
}

function assertWithinSize(input: unknown): void {
  const text = jsonText(input);
  if (text === undefined) throw new Error("Diagnostic event is not JSON serializable");
  if (text.length > MAX_DIAGNOSTIC_EVENT_BYTES || new TextEncoder().encode(text).length > MAX_DIAGNOSTIC_EVENT_BYTES) {
    throw new Error("Diagnostic event exceeds maximum size");
  }
}

function jsonText(input: unknown): string | undefined {
  try {
    return JSON.stringify(input);
  } catch {
    return undefined;
  }
}

function isTimestamp(value: unknown): boolean {
  if (typeof value !== "string" || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value)) return false;
  const time = Date.parse(value);
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
}
