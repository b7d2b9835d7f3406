/*
 * Holds a frozen table that gives each diagnostic event name three facts: its level, whether an
 * error must or must not come with it, and the schema of its attributes. The type of event names
 * and the list of them at run time both derive from the table's keys, so a new row extends both at
 * once. Rows are built by a small helper that keeps the level and the error rule as literal types,
 * which lets type-level code tell one event from another by its name. The table is built once,
 * while the module loads, and nothing here checks an event against it.
 */
import {
  apiContractDriftAttributesSchema,
  apiContractFailedAttributesSchema,
  audioHostExitedAttributesSchema,
  audioHostRestartFailedAttributesSchema,
  audioHostSpawnedAttributesSchema,
  devSessionAttributesSchema,
  emptyAttributesSchema,
  mutationAttributesSchema,
  requestAttributesSchema,
  responseStreamAttributesSchema,
  runtimeExceptionAttributesSchema,
  serviceAttributesSchema,
  syncAttributesSchema,
  syncConflictAttributesSchema,
  toolAttributesSchema,
  transportAttemptAttributesSchema,
} from "./attributeSchemas.ts";
import type { Schema } from "./schema.ts";

type DiagnosticLevel = "info" | "warn" | "error";

/**
 * Level and Fault are type parameters so that each row keeps its exact values instead of the whole
 * unions. The two are independent of each other: "audio.host.restart_failed" has level "error" but
 * forbids an error, while "project.sync.conflict" is only a warning and requires one.
 */
interface DiagnosticEventSpec<Level extends DiagnosticLevel, Fault extends "required" | "forbidden", Attributes> {
  readonly level: Level;
  /**
   * There is no third value for an error that may or may not be there, so every row has to decide.
   */
  readonly error: Fault;
  /**
   * Related rows share one schema object, as the three "dev.session" rows do, so a change to that
   * schema reaches all of them.
   */
  readonly attributes: Schema<Attributes>;
}

/** Everything that the system can report about itself. */
export const DIAGNOSTIC_EVENT_SPECS = Object.freeze({
  "dev.session.started": spec("info", "forbidden", devSessionAttributesSchema),
  "dev.session.ready": spec("info", "forbidden", devSessionAttributesSchema),
  "dev.session.failed": spec("error", "required", devSessionAttributesSchema),
  "service.started": spec("info", "forbidden", serviceAttributesSchema),
  "service.ready": spec("info", "forbidden", serviceAttributesSchema),
  "service.failed": spec("error", "required", serviceAttributesSchema),
  "agent.request.started": spec("info", "forbidden", requestAttributesSchema),
  "agent.request.completed": spec("info", "forbidden", requestAttributesSchema),
  "agent.request.failed": spec("error", "required", requestAttributesSchema),
  "agent.request.aborted": spec("warn", "forbidden", requestAttributesSchema),
  "agent.transport.started": spec("info", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.headers": spec("info", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.first_byte": spec("info", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.first_part": spec("info", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.first_tool_input": spec("info", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.completed": spec("info", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.aborted": spec("warn", "forbidden", transportAttemptAttributesSchema),
  "agent.transport.failed": spec("error", "required", transportAttemptAttributesSchema),
  "agent.response.provider_finished": spec("info", "forbidden", responseStreamAttributesSchema),
  "agent.response.finished": spec("info", "forbidden", responseStreamAttributesSchema),
  "agent.response.closed_early": spec("warn", "forbidden", responseStreamAttributesSchema),
  "agent.response.write_failed": spec("error", "required", responseStreamAttributesSchema),
  "agent.tool.started": spec("info", "forbidden", toolAttributesSchema),
  "agent.tool.settled": spec("info", "forbidden", toolAttributesSchema),
  "agent.tool.failed": spec("error", "required", toolAttributesSchema),
  "project.mutation.committed": spec("info", "forbidden", mutationAttributesSchema),
  "project.mutation.replayed": spec("info", "forbidden", mutationAttributesSchema),
  "project.mutation.failed": spec("error", "required", mutationAttributesSchema),
  "project.sync.acknowledged": spec("info", "forbidden", syncAttributesSchema),
  "project.sync.rejected": spec("error", "required", syncAttributesSchema),
  // The user goes on working through these two, yet only their code says what happened.
  "project.sync.conflict": spec("warn", "required", syncConflictAttributesSchema),
  "project.sync.timed_out": spec("warn", "required", syncAttributesSchema),
  "app.started": spec("info", "forbidden", emptyAttributesSchema),
  "runtime.exception": spec("error", "required", runtimeExceptionAttributesSchema),
  "agent.api.contract_failed": spec("error", "required", apiContractFailedAttributesSchema),
  "agent.api.contract_drift": spec("warn", "forbidden", apiContractDriftAttributesSchema),
  "audio.host.spawned": spec("info", "forbidden", audioHostSpawnedAttributesSchema),
  "audio.host.exited": spec("warn", "forbidden", audioHostExitedAttributesSchema),
  "audio.host.restarted": spec("warn", "forbidden", audioHostSpawnedAttributesSchema),
  "audio.host.restart_failed": spec("error", "forbidden", audioHostRestartFailedAttributesSchema),
});

export type DiagnosticEventName = keyof typeof DIAGNOSTIC_EVENT_SPECS;

/**
 * Object.keys is typed as returning plain strings, hence the cast, which holds because the frozen
 * table can gain no further keys. The names keep the order of the rows.
 */
export const DIAGNOSTIC_EVENT_NAMES = Object.freeze(Object.keys(DIAGNOSTIC_EVENT_SPECS) as DiagnosticEventName[]);

/**
 * A function declaration is hoisted, which the table above relies on: it calls this while the
 * module is still loading. Turned into a const arrow function at this place, it would throw there.
 */
function spec<const Level extends DiagnosticLevel, const Fault extends "required" | "forbidden", Attributes>(
  level: Level,
  error: Fault,
  attributes: Schema<Attributes>,
): DiagnosticEventSpec<Level, Fault, Attributes> {
  // Object.freeze reaches one level deep, so freezing the table alone would leave the fields of
  // each row writable.
  return Object.freeze({ level, error, attributes });
}
