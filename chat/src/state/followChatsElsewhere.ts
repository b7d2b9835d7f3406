import { getProjectRealtimeClient } from "@corvane/page/project/sync";
import { chatStore } from "./chatSlice.ts";

/** Keeps the list of the open project's chats as the user's other devices change it. */
export function followChatsElsewhere(projectId: string): () => void {
  const takeIn = () => void chatStore.getState().takeInChats(projectId);
  const client = getProjectRealtimeClient();
  // Nobody tells what was written while there was no connection.
  const stops = [client.onChatChanged(takeIn), client.onSnapshotRevision(takeIn)];
  return () => {
    for (const stop of stops) stop();
  };
}
