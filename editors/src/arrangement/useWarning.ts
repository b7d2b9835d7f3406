import { messageOf } from "@corvane/page/log";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useCallback } from "react";

/** Tells the user why an edit has failed. */
export type Warn = (error: unknown, fallback: string) => void;

export function useWarning(): Warn {
  const adapter = usePlatformAdapter();
  return useCallback((error, fallback) => adapter.notify("warn", messageOf(error, fallback)), [adapter]);
}
