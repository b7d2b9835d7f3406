export type CrashReportLevel = "info" | "warning" | "error";

export interface CrashReportBreadcrumb {
  timestamp?: string;
  category?: string;
  level?: CrashReportLevel;
  message?: string;
  data?: unknown;
}

export interface CrashReportException {
  type?: string;
  value?: string;
  /** Innermost call first. */
  frames?: { function?: string; file?: string; line?: number; column?: number }[];
}

export interface CrashReportEvent {
  id?: string;
  timestamp?: string;
  level?: CrashReportLevel;
  message?: string;
  exception?: { values?: CrashReportException[] };
  tags?: Record<string, string>;
  extra?: Record<string, unknown>;
  breadcrumbs?: CrashReportBreadcrumb[];
  user?: Record<string, unknown>;
  request?: {
    url?: string;
    headers?: Record<string, unknown>;
    data?: unknown;
    cookies?: unknown;
    query_string?: unknown;
  };
}

/** How long something took that users wait for. */
export interface CrashReportTrace {
  name: string;
  /** When it began. */
  timestamp: string;
  durationMs: number;
  tags?: Record<string, string>;
}

export interface CrashReportLog {
  timestamp?: string;
  level?: CrashReportLevel;
  message: unknown;
  attributes?: Record<string, unknown>;
}

/** The attribute that holds the fixed part of a log whose message was put together from parts. */
export const LOG_TEMPLATE_ATTRIBUTE = "message.template";
