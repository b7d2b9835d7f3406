/*
 * Tests the chat store against a service program started for the run and a studio page with a
 * local bridge. The store talks to the service through the page's API client, which setOnline
 * points at the service or at an address without one; the account's own client stays connected and
 * serves as another device and as a look at what the service holds. A new project is made before a
 * test, but the stores and the page are shared. Tests therefore reset the active chats and put
 * back what they stub.
 */
import type { ChatAttachmentData } from "@corvane/agent-contracts";
import { AgentApiError, createAgentApiService, getAgentApiService } from "@corvane/page/api";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { openStudioPage, type StudioPage } from "@corvane/page/project/core/testing";
import { getProjectRealtimeClient } from "@corvane/page/project/sync";
import { sessionStore, setAuthenticatedUserId } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { ChatMessage } from "../session/chatMessage.ts";
import { setCurrentComposerDraft } from "../views/composer/useComposerDraft.ts";
import { chatActivitySlice, chatActivityStore } from "./chatActivitySlice.ts";
import { chatSlice, chatStore } from "./chatSlice.ts";
import { composerAttachmentsSlice, composerAttachmentsStore } from "./composerAttachmentsSlice.ts";
import { followChatsElsewhere } from "./followChatsElsewhere.ts";

let service: ServiceProgram;
let account: Studio;
let page: StudioPage;
let projectId: string;
let unbind: () => void;

beforeAll(async () => {
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startServiceProgram();
  // This sign-in has an API client of its own, apart from the one that setOnline exchanges.
  account = await signInStudio(service);
  page = await openStudioPage();
  unbind = composeStoreSlices(chatSlice, chatActivitySlice, composerAttachmentsSlice).bind();
  // Waiting commands belong to a user: without one signed in, the tests that go offline would have
  // nobody to keep them for.
  setAuthenticatedUserId(account.user.id);
});
afterAll(async () => {
  setAuthenticatedUserId(null);
  unbind();
  await page.close();
  await stopServiceProgram(service);
});
beforeEach(async () => {
  // An earlier test may have ended offline, and creating the project's chats needs the connection.
  setOnline(true);
  const { id, name } = await account.api.createProject("Song");
  projectId = id;
  // Makes the new project known to the local bridge as one of the service's. isLocalChat would
  // keep the chats of an unpublished one on the device, and no command would ever wait.
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name, ownerUserId: account.user.id });
  sessionStore.setState({ projectId });
  // After the project is set, so that no chat of the former test is still shown or current.
  chats().resetActiveChats();
});

/**
 * Read anew at each use: a state object kept from before a change would still show the old lists.
 */
const chats = () => chatStore.getState();
const titles = () => chats().availableChats.map(({ title }) => title);
/**
 * Asked without a project, so commands that an earlier test left behind could show up in this
 * number.
 */
const waiting = async () => (await requireLocalProjectBridge().listPendingChatCommands()).length;
const serviceChats = async () => (await account.api.listChats(projectId)).chats;

/** Nobody listens at the other address. */
function setOnline(isOnline: boolean): void {
  // Replaces the client that the store uses. Nothing is canceled or sent by this; waiting commands
  // go out with the next load or retry.
  const url = isOnline ? service.url : "http://127.0.0.1:9";
  createAgentApiService(url, account.token, account.auth.refreshSession, "installation", "1.0.0");
}

const message = (id: string, text: string): ChatMessage => ({ id, role: "user", parts: [{ type: "text", text }] });

it("keeps what is done to the service's chats without a network, and sends it later", async () => {
  // Created one after the other, so "Second" is the current chat. Titles are compared sorted,
  // because their order is not the point.
  const [first, second] = [await chats().createChat("First"), await chats().createChat("Second")];
  expect([titles().toSorted(), chats().currentChatId]).toEqual([["First", "Second"], second.id]);
  setOnline(false);
  await chats().updateChat(first.id, { title: "Draft" });
  await chats().updateChat(first.id, { title: "Verse" });
  await chats().updateChat(first.id, { metadata: { pinned: true } });
  await chats().deleteChat(second.id);
  // A change to a chat that has just been deleted must not bring it back into the list.
  await chats().updateChat(second.id, { title: "Nobody" });
  // Five calls leave three commands waiting, so not every call is kept as a command of its own.
  // With "Second" deleted, "First" becomes the current chat.
  expect([titles(), chats().currentChatId, await waiting()]).toEqual([["Verse"], first.id, 3]);

  // A list that can't be loaded doesn't take away the one that is known.
  expect(await chats().loadChatsForProject(projectId, { force: true })).toMatchObject([{ title: "Verse" }]);
  // The shown list is emptied, so that loadChats has to rebuild it without the service, waiting
  // changes included.
  chats().resetActiveChats();
  await chats().loadChats(projectId);
  expect(titles()).toEqual(["Verse"]);

  setOnline(true);
  // The three commands are the ones counted offline; none is given up or left over.
  expect(await chats().retryPendingChatCommands()).toEqual({ attempted: 3, completed: 3, stillPending: 0 });
  // Looks at the service itself: the title is the later of the two, and the pin has arrived beside
  // it.
  expect(await serviceChats()).toMatchObject([{ id: first.id, title: "Verse", metadata: { pinned: true } }]);
  expect([titles(), await waiting()]).toEqual([["Verse"], 0]);
});

it("keeps a chat in which another device has gone on since it was deleted here without a network", async () => {
  const [used, old] = [await chats().createChat("Lyrics"), await chats().createChat("Old")];
  setOnline(false);
  for (const { id } of [used, old]) await chats().deleteChat(id);
  // Goes through while the page is offline, because the account's client is a separate one.
  await account.api.saveChatMessages(used.id, [message("one", "Another verse")]);
  setOnline(true);
  // Both deletions count as completed, also the one that gave way to the new message. Otherwise it
  // would be tried again and again.
  expect(await chats().retryPendingChatCommands()).toMatchObject({ completed: 2 });
  expect([titles(), await waiting()]).toEqual([["Lyrics"], 0]);
});

it("doesn't take a project's chats for loaded because one of them was changed", async () => {
  const [first, second] = [await chats().createChat("First"), await chats().createChat("Second")];
  // No entry in this map means that the project's chats have not been loaded. A change to one chat
  // must not add an entry that holds just this chat.
  chatStore.setState({ chatsByProjectId: new Map() });
  sessionStore.setState({ projectId: "another" });
  await chats().updateChat(first.id, { title: "Verse" }, projectId);
  await chats().deleteChat(second.id, projectId);
  // The title comes from a real load. An entry left by the update or the deletion would have been
  // taken for the whole list.
  expect(await chats().loadChatsForProject(projectId)).toMatchObject([{ title: "Verse" }]);

  // Also not the open one's, of which only some could be shown without the service.
  await account.api.createChat({ projectId, title: "Elsewhere" });
  sessionStore.setState({ projectId });
  // One chat is shown though the project doesn't count as loaded, as happens when the service
  // can't be reached.
  chatStore.setState({ chatsByProjectId: new Map(), availableChats: [first] });
  setOnline(false);
  await chats().updateChat(first.id, { title: "Chorus" });
  expect(titles()).toEqual(["Chorus"]);
  setOnline(true);
  // "Chorus" and "Elsewhere": a list of one would mean that the partial view had been kept as
  // complete.
  expect(await chats().loadChatsForProject(projectId)).toHaveLength(2);
});

it("lists what another device begins in the open project, and what it has begun while there was no connection", async () => {
  const own = await chats().createChat("Here");
  const other = await signInStudio(service);
  const client = getProjectRealtimeClient();
  // Registered before connecting, so that following and the connection end even if an expectation
  // below fails.
  onTestFinished(followChatsElsewhere(projectId));
  onTestFinished(() => client.disconnect());
  await client.connectForEventsOnly(projectId);
  const begin = async (title: string) => {
    const { id } = await other.api.createChat({ projectId, title });
    await other.api.saveChatMessages(id, [message(id, "Hello")]);
  };
  // Events arrive some time after the call that causes them, so the list is asked for repeatedly
  // until it fits exactly.
  const lists = (...wanted: string[]) => vi.waitFor(() => expect(titles().toSorted()).toEqual(wanted));
  await begin("Elsewhere");
  await lists("Elsewhere", "Here");

  client.disconnect();
  // No event for this chat can reach the page. It has to turn up because the list is loaded again
  // once the connection is back.
  await begin("Later");
  await client.connectForEventsOnly(projectId);
  await lists("Elsewhere", "Here", "Later");
  // Chats from elsewhere join the list without taking the user away from the open one.
  expect(chats().currentChatId).toBe(own.id);
});

it("takes a project that the service refuses for one without chats there", async () => {
  const refusal = new AgentApiError("This project was not found", { status: 404 });
  vi.spyOn(getAgentApiService(), "listChats").mockRejectedValueOnce(refusal);
  expect(await chats().loadChatsForProject(projectId)).toEqual([]);
  // The empty list is kept as a loaded one, unlike a load that fails for want of a network, which
  // tells nothing about the chats.
  expect(chats().chatsByProjectId.has(projectId)).toBe(true);
});

it("doesn't send what another user of the device has changed, and drops what is of no use any more", async () => {
  const chat = await chats().createChat("Mine");
  setOnline(false);
  await chats().updateChat(chat.id, { title: "Ours" });
  setOnline(true);
  setAuthenticatedUserId("somebody else");
  // The command is not even attempted: it would otherwise be sent under the sign-in of somebody
  // who didn't make it.
  expect(await chats().retryPendingChatCommands()).toMatchObject({ attempted: 0 });
  setAuthenticatedUserId(account.user.id);
  // The waiting title now has no chat to go to. The retry counts it as completed and drops it,
  // since no later try could succeed.
  await account.api.deleteChat(chat.id);
  expect(await chats().retryPendingChatCommands()).toMatchObject({ completed: 1 });
  expect(await waiting()).toBe(0);
});

it("never takes a conversation that it can't read for an empty one", async () => {
  const { id } = await chats().createChat("Song");
  await chats().saveChatMessages(id, [message("one", "Add a bass")]);
  setOnline(false);
  // Must reject: an empty list would look like a conversation in which nothing has been said yet.
  await expect(chats().loadChatMessages(id)).rejects.toThrow();
  setOnline(true);
  expect(await chats().loadChatMessages(id)).toMatchObject([{ id: "one" }]);
  const recorded = () => page.calls.filter((call) => call === "record-chat-user-message").length;
  const before = recorded();
  await chats().saveChatMessages(id, [message("one", "Add a bass")]);
  // Saving a message that is already known doesn't record it a second time, so the number of
  // bridge calls stays the same.
  expect(recorded()).toBe(before);
  expect(chatActivityStore.getState().activityByChatId.get(id)?.lastUserMessageSnippet).toBe("Add a bass");
});

it("keeps the chats of an unpublished project on this device", async () => {
  // Not published, so isLocalChat answers true from the project's lifecycle alone, without looking
  // for the chat.
  const { catalog } = await requireLocalProjectBridge().createLocalProject({ ownerUserId: account.user.id });
  sessionStore.setState({ projectId: catalog.projectId });
  chats().resetActiveChats();
  // Offline before the first chat exists: whatever needed the service from here on would fail.
  setOnline(false);
  const { id } = await chats().createChat("Here");
  await chats().saveChatMessages(id, [message("one", "Hello")]);
  await chats().updateChat(id, { metadata: { pinned: true } });
  expect(await chats().loadChatMessages(id)).toHaveLength(1);
  expect(chats().availableChats).toMatchObject([{ title: "Here", metadata: { pinned: true } }]);
  await chats().deleteChat(id);
  // Changes to local chats are made directly, so no command is left waiting for a service.
  expect([titles(), chats().currentChatId, await waiting()]).toEqual([[], null, 0]);
});

it("keeps what is written before a project's chat is there", async () => {
  setCurrentComposerDraft("Begin");
  // The function gets the draft as it stands, "Begin", though there is no chat yet to keep it
  // under.
  setCurrentComposerDraft((draft) => `${draft} a song`);
  const { id } = await chats().createChat("First");
  expect(chats().composerDraftsByChatId.get(id)).toBe("Begin a song");
  await chats().createChat("Second");
  // The draft has moved to the first chat and was not copied: the second one starts without any.
  expect(chats().composerDraftsByChatId.size).toBe(1);
});

it("gives a draft or a waiting message back only when nobody has changed it since", () => {
  const followUp = { id: "next", projectId, text: "Louder", attachments: [], delivery: "steer", queuedAt: 0 } as const;
  chats().setComposerDraft("chat", "Hel");
  chats().setComposerDraft("chat", "");
  // An empty draft removes the text but still counts as a change. "Hel" makes revision 1 and the
  // clearing makes 2.
  expect([chats().composerDraftsByChatId.has("chat"), chats().composerDraftRevisionsByChatId.get("chat")]).toEqual([
    false,
    2,
  ]);
  // Revision 1 is out of date, so the text is refused. With 2 nobody has written since, and it is
  // put back.
  expect(chats().restoreComposerDraftIfRevision("chat", 1, "Hello")).toBe(false);
  expect(chats().restoreComposerDraftIfRevision("chat", 2, "Hello")).toBe(true);

  // Blank text without files is nothing to send and isn't queued.
  expect(chats().setQueuedFollowUp("chat", { ...followUp, text: " " })).toBe(false);
  chats().setQueuedFollowUp("chat", followUp);
  const taken = chats().takeQueuedFollowUp("chat")!;
  expect(chats().restoreQueuedFollowUpIfRevision("chat", taken.restoreRevision, taken.followUp)).toBe(true);
  const again = chats().takeQueuedFollowUp("chat")!;
  // The newer message moves the revision on, so the one taken before can't overwrite it.
  chats().setQueuedFollowUp("chat", { ...followUp, id: "newer" });
  expect(chats().restoreQueuedFollowUpIfRevision("chat", again.restoreRevision, again.followUp)).toBe(false);
});

it("shows what was written, and its files, to nobody but who has written it", () => {
  const kept = new Map<string, string>();
  const setItem = (key: string, value: string) => void kept.set(key, value);
  // What is written for one user has to survive until that user is back, so reads and writes go to
  // a map that lasts through the changes of user below.
  vi.stubGlobal("localStorage", { getItem: (key: string) => kept.get(key) ?? null, setItem });
  const removeItem = vi.fn();
  vi.stubGlobal("sessionStorage", { removeItem });
  const written = () => [chats().startPrompt, chats().draftBeforeChat];
  const files = () => {
    const chips = composerAttachmentsStore.getState().composerAttachmentsByChatId.get("chat") ?? [];
    return chips.map(({ fileName, status }) => [fileName, status]);
  };
  const file = (fileName: string) => ({ attachmentId: fileName, fileName, kind: "audio" }) as ChatAttachmentData;
  chatStore.setState({ startPrompt: "A secret song", draftBeforeChat: "" });
  composerAttachmentsStore.getState().restoreAttachments({ projectId, chatId: "chat" }, [file("hum.wav")]);
  const followUp = { id: "next", projectId, text: "", delivery: "queue", queuedAt: 0 } as const;
  // Empty text is accepted here because a file comes with it.
  chats().setQueuedFollowUp("chat", { ...followUp, attachments: [file("beat.wav")] });
  setAuthenticatedUserId(null);
  // Signing out alone doesn't remove the pending prompt; that happens when a different user signs
  // in.
  expect(removeItem).not.toHaveBeenCalled();
  setAuthenticatedUserId("another");
  expect([written(), files(), removeItem.mock.calls]).toEqual([["", ""], [], [["ravo-agent.pendingPrompt"]]]);
  chatStore.setState({ startPrompt: "Another's" });
  setAuthenticatedUserId(null);
  setAuthenticatedUserId(account.user.id);
  // The first user's prompt comes back as the draft before a chat and not as a start prompt, so it
  // isn't sent by itself. Nothing of "Another's" is shown.
  expect([written(), files()]).toEqual([["", "A secret song"], [["hum.wav", "ready"]]]);
  // It comes back with its chat.
  expect([...chats().sendingByMessageId.values()]).toMatchObject([{ attachments: [file("beat.wav")] }]);
  vi.unstubAllGlobals();
});
