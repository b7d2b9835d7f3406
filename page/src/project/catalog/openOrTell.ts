import { attemptOrTell } from "../../log/attemptOrTell.ts";
import type { NavigateToProject } from "./projectCreation.ts";

/**
 * For a project that was made a moment ago: it is there, also when it can't be opened. To try all of it again would make
 * another one, so only the opening can be tried again.
 */
export const openOrTell =
  (notify: Parameters<typeof attemptOrTell>[0], navigateToProject: NavigateToProject): NavigateToProject =>
  async (...target) => {
    let outcome: Awaited<ReturnType<NavigateToProject>> = "cancelled";
    await attemptOrTell(notify, "The project couldn’t be opened.", async () => {
      outcome = await navigateToProject(...target);
    });
    return outcome;
  };
