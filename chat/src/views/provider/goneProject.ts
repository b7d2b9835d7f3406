import { describeApiError, getAgentApiService } from "@corvane/page/api";

const PROJECT_IS_GONE =
  "This project was deleted on another device, and its chats with it. You can go on with it by hand. To ask the agent, open “Sync conflict” above, and duplicate it as a new project.";

const CHAT_IS_GONE =
  "This chat was deleted on another device. Choose another one, or begin a new one with “New agent”.";

const isMissing = (answer: unknown) => describeApiError(answer).status === 404;

/** Says why the hosted service has a chat no more. Null when it could not be read otherwise. */
export const describeGoneChat = async (projectId: string, error: unknown): Promise<string | null> =>
  (await describeGoneProject(projectId, error)) ?? (isMissing(error) ? CHAT_IS_GONE : null);

/** Says so when the agent can't be asked since the hosted service has the project no more. Null when it failed otherwise. */
export async function describeGoneProject(projectId: string, error: unknown): Promise<string | null> {
  if (!projectId || !isMissing(error)) return null;
  const isGone = await getAgentApiService()
    .getProject(projectId)
    .then(() => false, isMissing);
  return isGone ? PROJECT_IS_GONE : null;
}
