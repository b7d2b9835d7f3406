import { unsavedChangeText } from "@corvane/page/project/core";
import type { ParameterCommitResult } from "@corvane/page/project/read";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { useCallback, useContext } from "react";

/** For changes that nobody waits for: when one isn't saved, its control would otherwise be back without a word. */
export function useUnsavedWarning(): (changes: Promise<readonly ParameterCommitResult[]>) => void {
  const notices = useContext(PlatformAdapterContext);
  return useCallback(
    (changes) =>
      void changes.then((results) => {
        const failure = results.find((result) => typeof result === "object");
        if (results.includes("unknown")) notices?.notify("warn", unsavedChangeText("unknown"));
        else if (failure) notices?.notify("warn", unsavedChangeText("rejected", failure.error));
      }),
    [notices],
  );
}
