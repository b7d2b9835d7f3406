import { pageLogger } from "@corvane/page/log";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { useCallback, useContext } from "react";

/** Tells the user what an import couldn't do, or the log where there is nobody to tell. */
export function useImportNotifier(scope: "import" | "sample import" | "sample drop"): (message: string) => void {
  const adapter = useContext(PlatformAdapterContext);
  return useCallback(
    (message) => {
      if (adapter) adapter.notify("warn", message);
      else pageLogger.warn(`[file-browser] ${scope}`, message);
    },
    [adapter, scope],
  );
}
