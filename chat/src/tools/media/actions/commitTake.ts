import type { MediaActionContext } from "../requests/mediaAction.ts";

/** Saves what was played, also when the agent has been stopped meanwhile: nobody can play it again. */
export async function commitTake<Result>(
  { commit, isCurrent }: Pick<MediaActionContext, "commit" | "isCurrent">,
  save: () => Promise<Result>,
): Promise<Result> {
  try {
    return await commit(save);
  } catch (error) {
    if (isCurrent()) throw error;
    // The project's queue turns away whoever isn't waited for. What was written already is only answered again.
    return save();
  }
}
