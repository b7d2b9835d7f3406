import type { ProjectChat } from "@corvane/page/project/catalog";

type ChatsByProject = ReadonlyMap<string, readonly ProjectChat[]>;

/** Without the hosted service, a project's chats aren't all known, but those on this device can be used. */
export function listedChats(
  chatsByProjectId: ChatsByProject,
  openProjectId: string,
  availableChats: readonly ProjectChat[],
): ChatsByProject {
  const onThisDevice = availableChats.filter(({ projectId }) => projectId === openProjectId);
  if (chatsByProjectId.has(openProjectId) || onThisDevice.length === 0) return chatsByProjectId;
  return new Map([...chatsByProjectId, [openProjectId, onThisDevice]]);
}
