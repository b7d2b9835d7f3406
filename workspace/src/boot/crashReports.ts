/*
 * Posts unhandled errors, unhandled rejections and a sample of page load times as JSON to the
 * address in the settings. The wrapped console.warn and console.error leave breadcrumbs with the
 * same client that the window's listeners hand errors to. One call per page is enough: another
 * with an address would wrap the console and listen a second time.
 */
import {
  createBreadcrumbLimiter,
  createCrashReportClient,
  scrubCrashReportBreadcrumb,
  scrubCrashReportEvent,
} from "@corvane/diagnostics";
import { pageBuildSettings } from "@corvane/page/desktop";
import { serializeLogValue } from "@corvane/page/log";

const BREADCRUMBS_PER_MINUTE = 20;
const TRACE_SAMPLE_RATE = 0.2;

/** Tells the makers of errors that nobody has handled, with the warnings before them. Without their address, it tells nobody. */
export function startCrashReports({ crashReportDsn, mode } = pageBuildSettings): void {
  // URL.parse gives null for what is no URL instead of throwing, so without an address neither
  // console nor window is touched.
  const endpoint = URL.parse(crashReportDsn);
  if (!endpoint) return;
  const admits = createBreadcrumbLimiter(BREADCRUMBS_PER_MINUTE);
  const client = createCrashReportClient({
    release: "ravo-studio-page",
    environment: mode,
    traceSampleRate: TRACE_SAMPLE_RATE,
    onEvent: (event) => scrubCrashReportEvent(event),
    onBreadcrumb(breadcrumb) {
      // The limit comes first, so what it turns away is never scrubbed.
      const admitted = admits(breadcrumb);
      return admitted && scrubCrashReportBreadcrumb(admitted);
    },
    onLog: () => null,
    async deliver(envelope) {
      const headers = { authorization: `Bearer ${endpoint.username}`, "content-type": "application/json" };
      // With keepalive the request can outlive a page that is just closing.
      await fetch(endpoint.origin + endpoint.pathname, {
        method: "POST",
        headers,
        body: JSON.stringify(envelope),
        keepalive: true,
      });
    },
  });
  for (const [method, level] of [["warn", "warning"] as const, ["error", "error"] as const]) {
    // Kept before it is replaced: calling console[method] from the wrapper would call the wrapper
    // again without end.
    const write = console[method];
    console[method] = (...words) => {
      client.addBreadcrumb({ category: "console", level, message: words.map(serializeLogValue).join(" ") });
      write(...words);
    };
  }
  window.addEventListener("load", () =>
    client.captureTrace("page load", performance.timeOrigin, Math.round(performance.now())),
  );
  window.addEventListener("error", ({ error, message }) => client.captureException(error ?? message));
  window.addEventListener("unhandledrejection", ({ reason }) => client.captureException(reason));
}
