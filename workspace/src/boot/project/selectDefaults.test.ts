/*
 * Lets the creation of a chat fail, to see in which projects beginAwaitedChat tries it and what
 * becomes of the waiting message. The same message and draft are set before each opening, so both
 * cases start alike.
 */
import { chatStore } from "@corvane/chat/state";
import { projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { expect, it } from "vitest";
import { bindAgentStore } from "../agentStore.ts";
import { beginAwaitedChat } from "./selectDefaults.ts";

it("begins a chat for a message that was sent while a published project came to this device, or gives it back", async () => {
  bindAgentStore();
  const listed = { name: "Song", updatedAt: "2026-01-01T00:00:00.000Z" };
  projectStore.setState({
    projects: [
      { ...listed, id: "published", lifecycle: "cloud_backed" },
      { ...listed, id: "made here", lifecycle: "local_only" },
    ],
  });
  const made: unknown[] = [];
  const createChat = async (_title: string, projectId?: string) => {
    made.push(projectId);
    throw new TypeError("fetch failed");
  };
  const open = async (projectId: string) => {
    // The message is given back only while its project is still the open one.
    sessionStore.setState({ projectId });
    chatStore.setState({ createChat, messageBeforeChat: { projectId, text: "Louder" }, draftBeforeChat: "please" });
    await beginAwaitedChat(projectId);
    const { messageBeforeChat, draftBeforeChat } = chatStore.getState();
    return [messageBeforeChat?.text, draftBeforeChat];
  };
  // In a local-only project it returns before creating anything, and leaves both texts alone.
  expect(await open("made here")).toEqual(["Louder", "please"]);
  // After the failure the message stands before the draft, with an empty line between, and no
  // longer waits.
  expect(await open("published")).toEqual([undefined, "Louder\n\nplease"]);
  // One entry shows that the local project never got as far as createChat.
  expect(made).toEqual(["published"]);
});
