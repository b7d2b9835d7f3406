import type { CrashReportBreadcrumb, CrashReportEvent, CrashReportLog } from "./crashReport.ts";
import { type RedactionOptions, redactText, redactUnknown } from "./redactText.ts";

/** Compared in lower case. */
export const SENSITIVE_HEADER_NAMES: ReadonlySet<string> = new Set([
  "authorization",
  "cookie",
  "x-refresh-token",
  "x-device-id",
  "x-forwarded-for",
  "x-real-ip",
  "stripe-signature",
]);

/** Changes the event in place. Stack frames, tags and contexts stay: they are written by code, not by people. */
export function scrubCrashReportEvent<Event extends CrashReportEvent>(
  event: Event,
  options: RedactionOptions = {},
): Event {
  if (typeof event.message === "string") event.message = redactText(event.message, options);
  if (event.request) scrubRequest(event.request, options);
  if (event.user) {
    delete event.user.email;
    delete event.user.ip_address;
    delete event.user.username;
  }
  for (const breadcrumb of event.breadcrumbs ?? []) scrubCrashReportBreadcrumb(breadcrumb, options);
  if (event.extra) event.extra = redactUnknown(event.extra, options) as Record<string, unknown>;
  for (const exception of event.exception?.values ?? []) {
    if (typeof exception.value === "string") exception.value = redactText(exception.value, options);
  }
  return event;
}

export function scrubCrashReportBreadcrumb<Breadcrumb extends CrashReportBreadcrumb>(
  breadcrumb: Breadcrumb,
  options: RedactionOptions = {},
): Breadcrumb {
  if (typeof breadcrumb.message === "string") breadcrumb.message = redactText(breadcrumb.message, options);
  if (breadcrumb.data !== undefined) breadcrumb.data = redactUnknown(breadcrumb.data, options);
  return breadcrumb;
}

export function scrubCrashReportLog<Log extends CrashReportLog>(log: Log, options: RedactionOptions = {}): Log {
  log.message = redactText(String(log.message), options);
  if (log.attributes) log.attributes = redactUnknown(log.attributes, options) as Record<string, unknown>;
  return log;
}

function scrubRequest(request: NonNullable<CrashReportEvent["request"]>, options: RedactionOptions): void {
  delete request.data;
  delete request.cookies;
  delete request.query_string;
  if (typeof request.url === "string") request.url = redactText(request.url.replace(/[?#].*/s, ""), options);
  for (const name of Object.keys(request.headers ?? {})) {
    if (SENSITIVE_HEADER_NAMES.has(name.toLowerCase())) delete request.headers?.[name];
  }
}
