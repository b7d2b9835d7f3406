import { messageOf } from "@corvane/page/log";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useCallback } from "react";

/** Tells the user why an edit has failed. */
export type Warn = (error: unknown, fallback: string) => void;

export function useWarning(): Warn {
  const adapter = usePlatformAdapter();
  return useCallback(
    (error, fallback) => {
      const message = messageOf(error, fallback);
      adapter.notify("warn", message === OVERLAP ? `${message} Move that one away, then try again.` : message);
    },
    [adapter],
  );
}

/** The store's words, which the agent reads too. */
const OVERLAP = "Clip overlaps an existing clip on this track.";
