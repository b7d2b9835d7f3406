import { type CrashReportBreadcrumb, type CrashReportLog, LOG_TEMPLATE_ATTRIBUTE } from "./crashReport.ts";

/** The length of a template key: enough to tell messages apart, little enough to ignore how they end. */
export const TEMPLATE_KEY_LENGTH = 80;
const TEMPLATE_SOURCE_LENGTH = 320;
const BREADCRUMB_WINDOW_MS = 60_000;

const UUID = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/gi;
const WORD_WITH_DIGIT = /[A-Za-z0-9_]*[0-9][A-Za-z0-9_]*/g;

/** A clock that only goes forward, in milliseconds: a corrected system clock must not close a window for hours. */
export type Clock = () => number;
const steadyClock: Clock = () => performance.now();

/** Answers whether a log may be sent: one that repeats itself in a loop must not crowd out the others. */
export function createCrashReportLogLimiter(
  { perTemplate, total, windowMs }: { perTemplate: number; total: number; windowMs: number },
  now = steadyClock,
): (log: CrashReportLog) => boolean {
  let start = Number.NEGATIVE_INFINITY;
  let admitted = 0;
  const byTemplate = new Map<string, number>();
  return (log) => {
    const time = now();
    if (time - start >= windowMs) {
      start = time;
      admitted = 0;
      byTemplate.clear();
    }
    if (admitted >= total) return false;
    const key = logTemplateKey(log);
    const alike = byTemplate.get(key) ?? 0;
    if (alike >= perTemplate) return false;
    byTemplate.set(key, alike + 1);
    admitted += 1;
    return true;
  };
}

/** The same for messages that differ only in numbers and ids. */
export function logTemplateKey({ message, attributes }: CrashReportLog): string {
  const template = attributes?.[LOG_TEMPLATE_ATTRIBUTE];
  if (typeof template === "string") return template;
  return String(message)
    .slice(0, TEMPLATE_SOURCE_LENGTH)
    .replace(UUID, "#")
    .replace(WORD_WITH_DIGIT, "#")
    .slice(0, TEMPLATE_KEY_LENGTH);
}

/** Lets `limit` breadcrumbs pass in a minute and answers null for the rest. */
export function createBreadcrumbLimiter(
  limit: number,
  now = steadyClock,
): <Breadcrumb extends CrashReportBreadcrumb>(breadcrumb: Breadcrumb) => Breadcrumb | null {
  let start = Number.NEGATIVE_INFINITY;
  let passed = 0;
  return (breadcrumb) => {
    const time = now();
    if (time - start >= BREADCRUMB_WINDOW_MS) {
      start = time;
      passed = 0;
    }
    if (passed >= limit) return null;
    passed += 1;
    return breadcrumb;
  };
}
