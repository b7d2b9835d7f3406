import { describe, expect, it } from "vitest";
import {
  createDiagnosticEvent,
  DIAGNOSTIC_EVENT_NAMES,
  DIAGNOSTIC_EVENT_SPECS,
  type DiagnosticEventInput,
  diagnosticEventSchema,
  MAX_DIAGNOSTIC_EVENT_BYTES,
  parseDiagnosticEvent,
  safeParseDiagnosticEvent,
  safeParseDiagnosticIdentifier,
  sanitizeExceptionName,
  serializeDiagnosticEvent,
} from "../index.ts";

const timestamp = "2026-03-04T05:06:07.089Z";
const started = { schemaVersion: 1, timestamp, event: "app.started", level: "info", service: "ravo-desktop" };

function event(name: string, members: Record<string, unknown> = {}) {
  const { level } = DIAGNOSTIC_EVENT_SPECS[name as keyof typeof DIAGNOSTIC_EVENT_SPECS];
  return { ...started, event: name, level, ...members };
}

function problem(input: unknown): string | null {
  const result = safeParseDiagnosticEvent(input);
  return result.success ? null : result.error.message;
}

describe("the catalogue", () => {
  it("asks for an error with level error only, but for three events", () => {
    expect(DIAGNOSTIC_EVENT_NAMES).toHaveLength(40);
    expect(Object.isFrozen(DIAGNOSTIC_EVENT_NAMES)).toBe(true);
    const exceptions = DIAGNOSTIC_EVENT_NAMES.filter((name) => {
      const { level, error } = DIAGNOSTIC_EVENT_SPECS[name];
      return (level === "error") !== (error === "required");
    });
    expect(exceptions).toEqual(["project.sync.conflict", "project.sync.timed_out", "audio.host.restart_failed"]);
  });
});

describe("validation", () => {
  it("answers the members in their order, without empty attributes", () => {
    const shuffled = {
      error: { code: "A_1", recoverable: true },
      attributes: { source: "main", name: "TypeError" },
      context: { projectId: "p-1:recreate", runId: undefined },
      ...event("runtime.exception"),
    };
    expect(serializeDiagnosticEvent(shuffled)).toBe(
      `{"schemaVersion":1,"timestamp":"${timestamp}","event":"runtime.exception","level":"error",` +
        `"service":"ravo-desktop","context":{"projectId":"p-1:recreate"},` +
        `"attributes":{"source":"main","name":"TypeError"},"error":{"code":"A_1","recoverable":true}}`,
    );
    expect(parseDiagnosticEvent({ ...started, attributes: {} })).toEqual(started);
  });

  it("gives a new event its level and time", () => {
    const made = createDiagnosticEvent({
      event: "audio.host.exited",
      service: "ravo-desktop",
      attributes: { generation: 2 },
    });
    expect(made).toMatchObject({ level: "warn", timestamp: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/) });
    expect(Object.keys(made)).not.toContain("error");
    const unknown = { event: "constructor", service: "ravo-desktop" } as unknown as DiagnosticEventInput;
    expect(() => createDiagnosticEvent(unknown)).toThrow("event");
  });

  const cycle: Record<string, unknown> = { ...started };
  cycle.context = cycle;
  it.each([
    ["a cycle", cycle, "Diagnostic event is not JSON serializable"],
    ["nothing", undefined, "Diagnostic event is not JSON serializable"],
    [
      "a size beyond the cap before anything else",
      { text: "ü".repeat(MAX_DIAGNOSTIC_EVENT_BYTES / 2) },
      "Diagnostic event exceeds maximum size",
    ],
    ["another level", { ...started, level: "warn" }, "Invalid level for app.started"],
    ["a missing error", event("project.sync.timed_out"), "Missing diagnostic error for project.sync.timed_out"],
    [
      "an error too many",
      event("audio.host.restart_failed", { attributes: { generation: 1 }, error: { code: "A" } }),
      "Unexpected diagnostic error for audio.host.restart_failed",
    ],
    ["another version", { ...started, schemaVersion: 2 }, "schemaVersion"],
    ["a local time", { ...started, timestamp: "2026-03-04T05:06:07.089+01:00" }, "timestamp"],
    ["a day that doesn't exist", { ...started, timestamp: "2026-02-30T05:06:07.089Z" }, "timestamp"],
    ["an unknown member", { ...started, text: "x" }, "text: Unknown member"],
    ["an unknown context member", { ...started, context: { user: "x" } }, "context.user: Unknown member"],
    ["an attribute of an event without any", { ...started, attributes: { a: 1 } }, "a: Unknown member"],
    ["attributes that are no record", { ...started, attributes: null }, "Expected a record"],
    [
      "an unknown error member",
      event("service.failed", { attributes: { serviceName: "x" }, error: { code: "A", text: "x" } }),
      "text",
    ],
    ["a missing attribute", event("agent.tool.started"), "Invalid diagnostic tool name"],
  ])("refuses %s", (_, input, message) => {
    expect(problem(input)).toContain(message);
    const wrapped = diagnosticEventSchema.safeParse(input);
    expect(wrapped.success ? [] : wrapped.error.issues).toEqual([{ path: [], message: problem(input) }]);
  });

  const drift = (issues: string) =>
    ["agent.api.contract_drift", { contractId: "a.b", method: "GET", issueCount: 1, issues }] as const;
  const conflict = (opTypes: string) =>
    [
      "project.sync.conflict",
      { conflictClass: "other", opTypes, entityCount: 0, staleEntityCount: 0, coalesced: false },
    ] as const;
  const exited = (members: object) => ["audio.host.exited", { generation: 0, ...members }] as const;
  const ended = (durationMs: number) => ["dev.session.ready", { durationMs }] as const;
  const code = (text: string) => ["dev.session.failed", {}, { code: text }] as const;
  const longPath = `@${Array(8).fill("x".repeat(64)).join(".")}`;
  it.each<[boolean, readonly [string, object, object?]]>([
    [true, ended(86_400_000)],
    [false, ended(86_400_001)],
    [false, ended(-1)],
    [false, ended(1.5)],
    [true, exited({ exitCode: -1, signal: "SIGKILL" })],
    [false, exited({ signal: "KILL" })],
    [false, exited({ signal: `SIG${"A".repeat(14)}` })],
    [true, conflict("update,track.add")],
    [false, conflict("update, track.add")],
    [false, conflict("")],
    [true, drift("unknown_enum@projects.*.name;invalid@")],
    [true, drift(`a${longPath}`)],
    [false, drift(`a${longPath}.x`)],
    [false, drift(Array(9).fill("a@").join(";"))],
    [false, drift(`a${longPath};b${longPath}`)],
    [false, drift("")],
    [true, code("A")],
    [true, code("A_1")],
    [false, code("_A")],
    [false, code("a")],
    [false, code("A".repeat(65))],
  ])("%s for %j", (isValid, [name, attributes, error = name.includes("conflict") ? { code: "C" } : undefined]) => {
    expect(problem(event(name, { attributes, error })) === null).toBe(isValid);
  });

  it("has room for the largest event", () => {
    const id = "x".repeat(128);
    const names = [
      "sessionId",
      "traceId",
      "requestId",
      "runId",
      "projectId",
      "chatId",
      "toolCallId",
      "clientOpId",
      "invocationId",
    ];
    const issues = Array(8)
      .fill(`${"a".repeat(32)}@${"b".repeat(64)}.${"c".repeat(29)}`)
      .join(";")
      .slice(0, 1024);
    const attributes = {
      contractId: `a.${"b".repeat(62)}`,
      method: "DELETE",
      statusCode: 500,
      reason: "unexpected_empty",
      issueCount: 2 ** 53 - 1,
      issues,
    };
    const context = Object.fromEntries(names.map((name) => [name, id]));
    expect(
      problem(event("agent.api.contract_failed", { attributes, context, error: { code: "A".repeat(64) } })),
    ).toBeNull();
  });
});

it("lets no sentence pass as an identifier or an exception name", () => {
  const uuid = "0b7c0b9e-3f5c-4f0e-9a52-0d9a5a0f6a11";
  expect([`${uuid}:recreate`, "call_9.a"].map(safeParseDiagnosticIdentifier)).toEqual([`${uuid}:recreate`, "call_9.a"]);
  for (const value of ["", "two words", "/home/x", "-a", "a\n", "x".repeat(129), 7]) {
    expect(safeParseDiagnosticIdentifier(value)).toBeUndefined();
  }
  expect(sanitizeExceptionName("A".repeat(64))).toBe("A".repeat(64));
  for (const name of ["A".repeat(65), "My Error", "Abort-Error", "", undefined]) {
    expect(sanitizeExceptionName(name)).toBe("Error");
  }
});
