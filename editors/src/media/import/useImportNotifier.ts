import { pageLogger } from "@corvane/page/log";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { useCallback, useContext } from "react";

type NotifyOfImport = (message: string, level?: "info" | "warn") => void;

/** Tells the user what an import couldn't do, or the log where there is nobody to tell. */
export function useImportNotifier(scope: "import" | "sample import" | "sample drop"): NotifyOfImport {
  const adapter = useContext(PlatformAdapterContext);
  return useCallback(
    (message, level = "warn") => {
      if (adapter) adapter.notify(level, message);
      else pageLogger.warn(`[file-browser] ${scope}`, message);
    },
    [adapter, scope],
  );
}
