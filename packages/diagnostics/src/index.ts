export { type CrashReportEvent, LOG_TEMPLATE_ATTRIBUTE } from "./crashReports/crashReport.ts";
export {
  type CrashReportClient,
  type CrashReportEnvelope,
  createCrashReportClient,
} from "./crashReports/crashReportClient.ts";
export { createBreadcrumbLimiter, createCrashReportLogLimiter } from "./crashReports/crashReportLimits.ts";
export { redactSupportLogText } from "./crashReports/redactText.ts";
export {
  scrubCrashReportBreadcrumb,
  scrubCrashReportEvent,
  scrubCrashReportLog,
} from "./crashReports/scrubCrashReport.ts";
export { API_CONTRACT_MAX_ISSUES } from "./events/attributeSchemas.ts";
export {
  createDiagnosticEvent,
  type DiagnosticContext,
  type DiagnosticEvent,
  type DiagnosticEventInput,
  diagnosticEventSchema,
  MAX_DIAGNOSTIC_EVENT_BYTES,
  parseDiagnosticEvent,
  safeParseDiagnosticEvent,
  serializeDiagnosticEvent,
} from "./events/diagnosticEvent.ts";
export { DIAGNOSTIC_EVENT_NAMES, DIAGNOSTIC_EVENT_SPECS } from "./events/diagnosticEventSpecs.ts";
export { sanitizeExceptionName } from "./events/exceptionName.ts";
export { safeParseDiagnosticIdentifier } from "./events/identifier.ts";
export { DiagnosticSchemaError, type Schema, type SchemaIssue } from "./events/schema.ts";
