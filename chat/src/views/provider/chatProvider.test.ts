// What the user writes and reads in a chat, over the real store, the local service and a scripted model.
import { editsTakenBackBy } from "@corvane/agent";
import type { ChatAttachmentData } from "@corvane/agent-contracts";
import { automationRecordingSlice } from "@corvane/editors/automation";
import { editingSlice } from "@corvane/editors/pianoRoll";
import { recordingSlice } from "@corvane/editors/recording";
import { createAgentApiService, getAgentApiService } from "@corvane/page/api";
import {
  type ScriptedModel,
  type ServiceProgram,
  type Studio,
  signInStudio,
  startScriptedModel,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import { selectionStore } from "@corvane/page/appState";
import { modelPresetsSlice } from "@corvane/page/models";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { onHistoryNotice, requireLocalProjectBridge } from "@corvane/page/project/core";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { createProjectSyncCoordinator, syncSlice, syncStore } from "@corvane/page/project/sync";
import { initializationStore, sessionStore, setAuthenticatedUserId } from "@corvane/page/session";
import { USER_SETTINGS_DEFAULTS } from "@corvane/page/settings";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { ChatMessage } from "../../session/chatMessage.ts";
import { chatActivitySlice } from "../../state/chatActivitySlice.ts";
import { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";
import { chatSlice, chatStore } from "../../state/chatSlice.ts";
import { composerAttachmentsSlice, composerAttachmentsStore } from "../../state/composerAttachmentsSlice.ts";
import { NO_DRAFTS } from "../../state/composerDrafts.ts";
import { readUnsentTexts } from "../../state/unsentTexts.ts";
import { getOperationConfirmationRegistry } from "../../tools/ports/operationConfirmations.ts";
import { comingAttachmentTarget } from "../composer/attachments/useChatAttachmentIntake.ts";
import { setCurrentComposerDraft } from "../composer/useComposerDraft.ts";
import { ensureProject, preparationFailureIn } from "../panel/start/useEnsureProject.ts";
import { attachmentErrorText } from "../transcript/attachments/attachmentTexts.ts";
import { withOptimisticMessage } from "./bootstrapMessage.ts";
import { persistenceModeOf, readChatTaskList } from "./chatLookup.ts";
import { cancelGeneration, chatTaskLists, questionContinuation } from "./chatOperations.ts";
import { onChatAtRest } from "./chatsAtRest.ts";
import { createFollowUps, type FollowUps } from "./followUps.ts";
import { createHistoricalMessageEditor } from "./historicalMessageEdit.ts";
import { composerMessageAttachments, createMessageAttachments } from "./messageAttachments.ts";
import { type ChatDesk, createMessageSender, type SendMessage } from "./messageSender.ts";
import { createProjectNavigation, createProjectSwitch } from "./projectSwitch.ts";
import { persistChatMessages, StoredTranscripts } from "./storedTranscripts.ts";

/**
 * The projects of these tests start at tempo 120 in 4/4, so either call changes something that can
 * be read back: 120 becomes 140, or 4/4 becomes 3/4.
 */
const faster = { name: "edit_project", input: { updates: { tempo: 140 } } };
const waltz = { name: "edit_project", input: { updates: { timeSignature: "3/4" } } };
const MOOD = { id: "mood", question: "Which mood?" };

/**
 * The model, the service, the studio and the page last for the whole file. The registry and what
 * is built on it are replaced by loadPageAnew, and the helpers below read these variables when
 * they are called, so they work on the newest page.
 */
let model: ScriptedModel;
let service: ServiceProgram;
let studio: Studio;
let page: Awaited<ReturnType<typeof openStudioPage>>;
let registry: ChatSessionRegistry;
let transcripts: StoredTranscripts;
let send: SendMessage;
let followUps: FollowUps;
let desk: ChatDesk;
let projectId: string;
/**
 * Counts up before its first use, so each test has a project id of its own and finds no chats or
 * runs of another one in the shared store. Number 0 stays free for a project that nobody has
 * opened.
 */
let projects = 0;
let settings = USER_SETTINGS_DEFAULTS;
/**
 * Does nothing at first, so that loadPageAnew can call it before there is anything to end.
 */
let unfollow = () => {};
const unbind = composeStoreSlices(
  ...[chatSlice, chatActivitySlice, composerAttachmentsSlice, transportSlice],
  ...[projectSlice, modelPresetsSlice, syncSlice, recordingSlice, automationRecordingSlice, editingSlice],
).bind();

// The order matters: the service is started with the model's address, and signing in needs the
// service. The patterns begin with the role of what the model is sent, so "^tool" answers a tool's
// result, and the entry without a pattern answers what no other one covers.
beforeAll(async () => {
  model = await startScriptedModel([
    { when: "^user.*faster", toolCalls: [faster] },
    { when: "^user.*waltz", toolCalls: [waltz] },
    { when: "^user.*refused", status: 429, error: { error: { message: "Slow down" } } },
    { when: "^user.*slow", text: "I am thinking about it.", delayMs: 400 },
    { when: "^user.*mood", toolCalls: [{ name: "ask_question", input: { questions: [MOOD] } }] },
    { when: "^tool", text: "Done." },
    { text: "Hello!" },
  ]);
  service = await startServiceProgram({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  studio = await signInStudio(service);
  createAgentApiService(service.url, studio.token);
  page = await openStudioPage();
  setAuthenticatedUserId(studio.user.id);
  createProjectSyncCoordinator();
});
afterAll(async () => {
  setAuthenticatedUserId(null);
  await page.close();
  unbind();
  await stopServiceProgram(service);
  await model.stop();
});

// Both kinds of chat below live in the same cloud-backed project, which is also open in the local
// store. What tells them apart is the chat itself, not the project, unless a test changes the
// project's lifecycle.
beforeEach(async () => {
  projects += 1;
  projectId = uuid("f", projects);
  const snapshot: EngineProjectSnapshot = {
    projectId,
    revision: 1,
    project: { id: projectId, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" },
    tracks: [testTrack(1)],
    clips: [testClip(1, { trackId: testTrack(1).id, ravoscript: "N: C4 @2:1 → 1", lengthBeats: 8 })],
  };
  await openProject(snapshot);
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
  sessionStore.setState({ projectId, projectName: "Song" });
  projectStore.setState({ projects: [{ id: projectId, name: "Song", lifecycle: "cloud_backed" }] });
  settings = USER_SETTINGS_DEFAULTS;
  loadPageAnew();
});

/** What an earlier page has begun stays as it is. */
function loadPageAnew(): void {
  // Ends the former page's listener before the new one is set up. Otherwise both would start what
  // waits when a chat comes to rest. The former registry isn't shut down, just as a page that goes
  // away has no time to end its turns.
  unfollow();
  registry = new ChatSessionRegistry({
    apiBaseUrl: service.url,
    getAuthToken: async () => studio.token(),
    refreshSession: async () => {},
    getSessionExpiresAt: () => null,
  });
  transcripts = new StoredTranscripts(registry);
  desk = {
    registry,
    transcripts,
    settings: () => settings,
    // Asks the session of whichever chat is current at that moment, not of the one that was
    // current when the desk was made. It needs an open chat that has a session.
    ask: async (request) => registry.getSession(chatStore.getState().currentChatId!)!.ask(request),
  };
  // The sender and the follow-ups need each other. The sender therefore gets a function, which is
  // called only once the variable has been set by the next line.
  send = createMessageSender(desk, () => followUps);
  followUps = createFollowUps(desk, send);
  unfollow = onChatAtRest(registry, followUps.resume);
}
afterEach(async () => {
  // The listener goes first, so that a turn ended by the shutdown doesn't start a waiting message.
  // Interception and open confirmations go before the shutdown too, so that neither a failing call
  // nor a question without an answer holds it up.
  unfollow();
  page.intercept(null);
  getOperationConfirmationRegistry().cancelAll();
  await registry.shutdown();
  vi.unstubAllGlobals();
});

/** A chat of this device that has been used before. */
async function storedChat(...texts: string[]): Promise<string> {
  // The chat is created in the local store and then added to both collections in which
  // persistenceModeOf looks. Chats made earlier in the same test stay listed, so that a test can
  // go to and fro between two of them.
  const chat = await requireLocalProjectBridge().createLocalChat({ projectId, title: "Chat" });
  const chats = [...(chatStore.getState().chatsByProjectId.get(projectId) ?? []), chat];
  chatStore.setState({ chatsByProjectId: new Map([[projectId, chats]]), availableChats: chats });
  await persistChatMessages(chat.id, texts.map(message));
  return chat.id;
}

/**
 * Index and text make the id, and even positions belong to the user: ["Old", "Reply"] becomes
 * "Old-0" from the user and "Reply-1" from the assistant. Saving the same text in the same place
 * again thus means the same message, and a run can name its question as "Go-0".
 */
const message = (text: string, index: number): ChatMessage => ({
  id: `${text}-${index}`,
  role: index % 2 === 0 ? "user" : "assistant",
  parts: [{ type: "text", text }],
});

/** A chat that the service keeps. */
async function serviceChat(...texts: string[]): Promise<string> {
  // The service has a project id of its own for this chat. The listed copy carries the id of the
  // test's project instead, so a test that wants the service's project has to ask the service for
  // the chat. Unlike storedChat, this replaces the list.
  const { chat } = await studio.api.bootstrapProject();
  const chats = [{ ...chat, projectId }];
  chatStore.setState({ chatsByProjectId: new Map([[projectId, chats]]), availableChats: chats });
  await studio.api.saveChatMessages(chat.id, texts.map(message));
  return chat.id;
}

/** As the view does when the user opens a chat. */
function visit(chatId: string) {
  // Begins to load the messages but doesn't wait for them, so a test can act in the time between.
  // Use open where the messages have to be there.
  chatStore.setState({ currentChatId: chatId });
  const session = registry.getOrCreateSession({
    chatId,
    projectId,
    persistenceMode: persistenceModeOf(projectId, chatId),
    onPersistMessages: persistChatMessages,
    getAskQuestionContinuationOptions: (chat) => questionContinuation(desk, chat),
  });
  transcripts.open({ chatId, projectId, session });
  return session;
}
async function open(chatId: string) {
  const session = visit(chatId);
  await transcripts.ensureLoaded();
  return session;
}

/**
 * Parts other than text are left out. A turn with a tool call therefore counts by its words alone:
 * "mood", a question, its answer and the closing text read as ["mood", "Done."].
 */
const textsOf = (messages: readonly ChatMessage[]) =>
  messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "text" ? part.text : [])));
/**
 * What the session holds and what has been saved are read apart, since saving goes on after the
 * transcript has changed. Tests therefore wait for the stored texts where they check the shown
 * ones at once.
 */
const shown = (chatId: string) => textsOf(registry.getSession(chatId)!.getSnapshot().messages);
const stored = async (chatId: string) => textsOf(await chatStore.getState().loadChatMessages(chatId));
/**
 * A chat without a session counts as at rest.
 */
const resting = (chatId: string) => vi.waitUntil(() => !registry.getSession(chatId)?.isBusy());
const draft = (chatId: string) => chatStore.getState().composerDraftsByChatId.get(chatId);
const waiting = (chatId: string) => chatStore.getState().queuedFollowUpByChatId.get(chatId);
const write = (chatId: string, text: string) => chatStore.getState().setComposerDraft(chatId, text);
const approval = () => vi.waitUntil(() => getOperationConfirmationRegistry().getSnapshot()[0]);
/**
 * The condition is asked at the time of the call, so a test mends the connection by changing a
 * variable, without a new interception.
 */
const fails = (channel: string, isFailing: () => boolean) =>
  page.intercept(async (name, _, call) => {
    if (name.endsWith(channel) && isFailing()) throw new Error("The connection to the store is gone");
    return call();
  });

/** Replies stop in the middle of their text until they may go on. */
function holdReplies(): () => void {
  // Wraps whichever fetch is in place now. A stub that is set afterwards and passes its calls on
  // here therefore still has its replies held.
  const { promise, resolve } = Promise.withResolvers<void>();
  const ask = globalThis.fetch;
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    const reply = await ask(url, init);
    if (!String(url).endsWith("/agent/chat")) return reply;
    const decoder = new TextDecoder();
    const holding = new TransformStream<Uint8Array, Uint8Array>({
      async transform(chunk, controller) {
        // The piece is handed on before the wait, so the beginning of the text can be shown while
        // the rest is held back. Once the promise is resolved, later pieces pass without a stop.
        controller.enqueue(chunk);
        if (decoder.decode(chunk).includes("text-delta")) await promise;
      },
    });
    return new Response(reply.body!.pipeThrough(holding), { headers: reply.headers });
  });
  return resolve;
}

it("sends nothing from a chat whose messages could not be loaded, and tries again with the next message", async () => {
  const chatId = await storedChat("Old", "Reply");
  let isBroken = true;
  // Loading fails until isBroken is cleared, while the other calls to the store work as usual.
  fails("load-local-chat-messages", () => isBroken);
  await open(chatId);
  write(chatId, "Hi");
  // A refused message stays in the composer, and the transcript shows the failure in place of the
  // messages. Had the message gone out, the model would have been asked without "Old" and "Reply".
  expect(await send()).toBe(false);
  expect([shown(chatId), draft(chatId)]).toEqual([["Failed to load chat messages. Please retry."], "Hi"]);
  isBroken = false;
  // Nobody loads the chat again by hand here. Sending does so itself, and the notice of the
  // failure gives way to the real messages.
  expect(await send()).toBe(true);
  await resting(chatId);
  expect([shown(chatId), draft(chatId)]).toEqual([["Old", "Reply", "Hi", "Hello!"], undefined]);
  await vi.waitFor(async () => expect(await stored(chatId)).toEqual(["Old", "Reply", "Hi", "Hello!"]));
});

it.each([
  ["this device", storedChat],
  ["the service", serviceChat],
])("keeps the reason why a turn has failed, also over a restart, until the next message: %s", async (_, newChat) => {
  const chatId = await newChat("Old", "Reply");
  // Destroying the session first makes open build a new one from what was kept, which is what a
  // restart amounts to. Without that, the reason would merely still be in memory.
  const reopen = async () => {
    await registry.destroyChatSessionAndDrain(chatId);
    await open(chatId);
    return shown(chatId);
  };
  await open(chatId);
  await send("refused");
  await resting(chatId);
  const failed = shown(chatId);
  expect(failed).toEqual(["Old", "Reply", "refused", expect.stringContaining("rate limited")]);
  // The reason is shown but isn't among the stored messages: four texts stand in the transcript,
  // three in the store. It must therefore come from elsewhere when the chat is opened again.
  await vi.waitFor(async () => expect(await stored(chatId)).toEqual(["Old", "Reply", "refused"]));
  expect(await reopen()).toEqual(failed);
  await send("Hi");
  await resting(chatId);
  await vi.waitFor(async () => expect((await stored(chatId)).at(-1)).toBe("Hello!"));
  expect(await reopen()).toEqual(["Old", "Reply", "refused", "Hi", "Hello!"]);
});

it("keeps a message that follows at once on a stopped one, though the notice of the stop is long on its way", async () => {
  const chatId = await serviceChat("Old", "Reply");
  const session = await open(chatId);
  const turn = send("slow");
  // Three texts are "Old", "Reply" and "slow". The model takes 400 ms to answer, so the turn is
  // stopped before it has said anything.
  await vi.waitUntil(() => shown(chatId).length === 3);
  const ask = globalThis.fetch;
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    // Holds each request that saves messages for half a second. The save with the notice of the
    // stop is thus still on its way when the next message goes out.
    if (String(url).endsWith("/messages")) await new Promise((resolve) => setTimeout(resolve, 500));
    return ask(url, init);
  });
  cancelGeneration(session, transcripts);
  await turn;
  await send("Hi");
  await resting(chatId);
  const all = ["Old", "Reply", "slow", "User cancelled request", "Hi", "Hello!"];
  expect(shown(chatId)).toEqual(all);
  // Waits longer than the delay of 500 ms, so that a late save has arrived by then. If it replaced
  // the newer messages with its older list, "Hi" and "Hello!" would be missing from the store.
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(await stored(chatId)).toEqual(all);
});

it("says why what the agent had said when it was stopped isn't kept", async () => {
  const chatId = await storedChat("Old", "Reply");
  const session = await open(chatId);
  const turn = send("slow");
  await vi.waitUntil(() => shown(chatId).length === 3);
  // Set up only now, so that the question itself is saved as usual and it is the save after the
  // stop that fails. Its reason has to show up as the last text of the transcript.
  page.intercept(async (name, _, call) => {
    if (name.endsWith("save-local-chat-messages")) throw new Error("Your disk is full, so this couldn’t be saved.");
    return call();
  });
  cancelGeneration(session, transcripts);
  await turn;
  await vi.waitFor(() => expect(shown(chatId).at(-1)).toBe("Your disk is full, so this couldn’t be saved."));
});

it("keeps each chat's messages while the user goes to and fro between chats at work", async () => {
  const [one, other] = [await storedChat("One", "1"), await storedChat("Other", "2")];
  await open(one);
  void send("slow");
  await vi.waitUntil(() => shown(one).length === 3);
  // Leaves the first chat while its turn is running, without waiting for the second one to load.
  visit(other);
  const held = Promise.withResolvers<void>();
  page.intercept(async (name, _, call) => {
    // The store is read before the wait, so the answer is out of date by the time it is let go: it
    // was taken before the reply was there. Opening the chat must not put it in place of what the
    // turn has added since.
    const answer = await call();
    if (name.endsWith("load-local-chat-messages")) await held.promise;
    return answer;
  });
  visit(one);
  await resting(one);
  held.resolve();
  await transcripts.ensureLoaded();
  page.intercept(null);
  expect(shown(one)).toEqual(["One", "1", "slow", "I am thinking about it."]);
  // Opening each chat once more and comparing it with the store shows that neither has taken over
  // the other's messages.
  await open(other);
  await open(one);
  expect([await stored(one), await stored(other)]).toEqual([shown(one), ["Other", "2"]]);
});

it("sends the first message of a new chat before its messages are there, and keeps it when they come", async () => {
  const chatId = await storedChat();
  const held = Promise.withResolvers<void>();
  page.intercept(async (name, _, call) => {
    const answer = await call();
    if (name.endsWith("load-local-chat-messages")) await held.promise;
    return answer;
  });
  const session = visit(chatId);
  // The message with this id isn't in the transcript yet, so there is nothing that could be sent
  // under it.
  expect(await send("Hi", { messageId: "first" })).toBe(false);
  // The suggested message is shown trimmed, as "Hi". The second call has the same id and changes
  // nothing, since the transcript ends up with "Hi" and without "Twice".
  session.setMessages(withOptimisticMessage(" Hi ", "first"));
  session.setMessages(withOptimisticMessage("Twice", "first"));
  // While the messages are still being loaded, a message without an id is refused, and the one
  // that is already shown may go ahead. The chat is new, so there is nothing earlier that the
  // model would miss.
  expect([await send("Hi"), await send("Hi", { messageId: "first" })]).toEqual([false, true]);
  await resting(chatId);
  // What was stored is let through only after the turn has ended. It was read while the chat was
  // empty, and must not empty the transcript.
  held.resolve();
  await transcripts.ensureLoaded();
  expect(shown(chatId)).toEqual(["Hi", "Hello!"]);
  await vi.waitFor(async () => expect(await stored(chatId)).toEqual(["Hi", "Hello!"]));
});

it("keeps what is sent while a chat is still on its way, and sends it when the chat is there", async () => {
  chatStore.setState({ currentChatId: null });
  setCurrentComposerDraft("Too");
  // The first call keeps "Too" for the chat to come and clears the composer, so the second one
  // finds nothing to send.
  expect([await send(), await send()]).toEqual([true, false]);
  setCurrentComposerDraft("early");
  // With another project open, the text must not join what was kept for the first one. Back in
  // that project it does.
  sessionStore.setState({ projectId: uuid("f", 0) });
  expect(await send()).toBe(false);
  sessionStore.setState({ projectId });
  expect(await send()).toBe(true);
  const chatId = await storedChat("Old", "Reply");
  chatStore.getState().switchChat(chatId);
  visit(chatId);
  write(chatId, "Hi");
  // The chat is there but its messages aren't, so "Hi" waits as well: it has left the composer and
  // doesn't show yet. What was kept earlier and this one then go out as one message, in the order
  // in which they were written.
  expect([await send(), draft(chatId), shown(chatId)]).toEqual([true, undefined, []]);
  await transcripts.ensureLoaded();
  await followUps.start(chatId);
  expect(shown(chatId)).toEqual(["Old", "Reply", "Too\n\nearly\n\nHi", "Hello!"]);
});

it("shows what was written in the open chat on another device, once the agent is at rest", async () => {
  const chatId = await serviceChat("before", "yes");
  const session = await open(chatId);
  const other = await signInStudio(service);
  // Saves as the other device and then tells this one that there is news. Within this test it
  // takes the place of the helper that writes into the composer.
  const write = async (...texts: string[]) => {
    await other.api.saveChatMessages(chatId, texts.map(message));
    return transcripts.takeInNews(chatId);
  };
  await write("before", "yes", "elsewhere");
  expect(shown(chatId)).toEqual(["before", "yes", "elsewhere"]);
  // Something changes while the news are on their way.
  const texts = ["before", "yes", "elsewhere", "at once"];
  await other.api.saveChatMessages(chatId, texts.map(message));
  const news = transcripts.takeInNews(chatId);
  // Replaces the list with an equal copy while the news is being loaded. Even so, "at once" has to
  // appear, so a change in between must not simply make the loaded messages be thrown away.
  session.setMessages((messages) => [...messages]);
  await news;
  expect(shown(chatId)).toEqual(texts);

  const turn = session.ask({ prompt: "slow" });
  await vi.waitFor(() => expect(shown(chatId)).toContain("slow"));
  // While the agent is at work, the news is held back, since taking it in would change the
  // messages under a running turn. It appears once the chat is told that it is at rest.
  await write(...texts, "answered");
  expect(shown(chatId)).not.toContain("answered");
  await turn;
  await vi.waitFor(() => expect(session.isBusy()).toBe(false));
  transcripts.rest(chatId);
  // Whichever of the two questions the service had first stands first.
  const all = new Set([...texts, "answered", "slow", "I am thinking about it."]);
  await vi.waitFor(() => expect(new Set(shown(chatId))).toEqual(all));
});

it("shows what was written in the open chat on another device while there was no connection", async () => {
  const chatId = await serviceChat("before", "yes");
  const session = await open(chatId);
  const { messages } = session.getSnapshot();
  await transcripts.catchUp();
  // The same array is expected, not an equal one: when there is nothing new, the session's
  // messages aren't touched at all.
  expect(session.getSnapshot().messages).toBe(messages);
  const other = await signInStudio(service);
  await other.api.saveChatMessages(chatId, ["before", "yes", "elsewhere"].map(message));
  await transcripts.catchUp();
  expect(shown(chatId)).toEqual(["before", "yes", "elsewhere"]);

  const turn = session.ask({ prompt: "slow" });
  await vi.waitFor(() => expect(shown(chatId)).toContain("slow"));
  // This is saved during the turn. Catching up leaves it out for now, and resting afterwards must
  // bring it in without losing the agent's reply.
  await other.api.saveChatMessages(chatId, ["before", "yes", "elsewhere", "meanwhile"].map(message));
  await transcripts.catchUp();
  expect(shown(chatId)).not.toContain("meanwhile");
  await turn;
  await vi.waitFor(() => expect(session.isBusy()).toBe(false));
  transcripts.rest(chatId);
  await vi.waitFor(() => expect(shown(chatId)).toContain("meanwhile"));
  expect(shown(chatId)).toContain("I am thinking about it.");
});

it("shows what was written elsewhere, too, where a summary has taken the place of what was written here", async () => {
  const chatId = await serviceChat("before", "yes");
  const session = await open(chatId);
  await send("Hi");
  await resting(chatId);
  // The summary names the messages whose place it takes. Without these ids, messages known here
  // but missing from the service's list would look like ones that had not been saved yet, and
  // would stand beside the summary.
  const condensedMessageIds = session.getSnapshot().messages.map(({ id }) => id);
  const summary = { ...message("Summary", 0), metadata: { isCompactionSummary: true, condensedMessageIds } };
  const other = await signInStudio(service);
  await other.api.saveChatMessages(chatId, [summary, message("elsewhere", 2)]);
  await transcripts.catchUp();
  expect(shown(chatId)).toEqual(["Summary", "elsewhere"]);
});

it("leaves a turn that is under way on another device as it is, also when something is asked here meanwhile", async () => {
  const chatId = await serviceChat();
  const other = await signInStudio(service);
  // A tool call with its input but no output belongs to a turn that hasn't ended. No run on this
  // device goes with it, so opening the chat leaves it as it is and doesn't close it as
  // interrupted.
  const call = { type: "tool-edit_project", toolCallId: "call", state: "input-available", input: {} };
  const reply = (part: object) => ({ id: "reply", role: "assistant", parts: [part] }) as unknown as ChatMessage;
  await other.api.saveChatMessages(chatId, [message("Go", 0), reply(call)]);
  expect((await open(chatId)).getSnapshot().messages).toMatchObject([{}, { parts: [call] }]);
  await send("Hi");
  await resting(chatId);
  const result = { ...call, state: "output-available", output: { status: "success" } };
  // The other device now saves the result under the same message id, while the copy here still has
  // the call without one. What is sent next from here must not write this older copy over the
  // result.
  await other.api.saveChatMessages(chatId, [message("Go", 0), reply(result)]);
  // This device hasn't heard of it yet.
  await send("Hi");
  await resting(chatId);
  await open(await serviceChat());
  expect(await stored(chatId)).toEqual(["Go", "Hi", "Hello!", "Hi", "Hello!"]);
  // The service is asked directly, so that what counts is the saved message and not a copy of this
  // device.
  expect((await studio.api.loadChatMessages(chatId)).messages[1]).toMatchObject({ parts: [result] });
});

it("shows in a chat that is opened again what has come of another device's turn meanwhile", async () => {
  const chatId = await serviceChat();
  const other = await signInStudio(service);
  const call = { type: "tool-edit_project", toolCallId: "call", state: "input-available", input: {} };
  const result = { ...call, state: "output-available", output: { status: "success" } };
  const reply = (...parts: object[]) => ({ id: "reply", role: "assistant", parts }) as unknown as ChatMessage;
  await other.api.saveChatMessages(chatId, [message("Go", 0), reply(call)]);
  await open(chatId);
  await open(await storedChat());
  // The reply keeps its id and only its parts have changed. Looking for new ids would miss this,
  // so the open has to take the newer version of a message that it already knows.
  await other.api.saveChatMessages(chatId, [message("Go", 0), reply(result, { type: "text", text: "Done." })]);
  await open(chatId);
  expect(shown(chatId)).toEqual(["Go", "Done."]);
});

it("closes what an earlier page has left open, and drops what was only repeated", async () => {
  const chatId = await storedChat();
  const part = { type: "tool-edit_project", toolCallId: "call", state: "input-available", input: {} };
  const reply = (id: string) => ({ id, role: "assistant", parts: [part] }) as unknown as ChatMessage;
  // Both replies carry the same tool call, "call". The first one stays and is ended with an error,
  // the second is dropped as a repetition, and a notice of the cancellation takes the last place.
  await persistChatMessages(chatId, [message("Go", 0), reply("first"), reply("again")]);
  const { messages } = (await open(chatId)).getSnapshot();
  expect(messages).toMatchObject([
    { metadata: { isHistorical: true } },
    { id: "first", parts: [{ state: "output-error" }] },
    { metadata: { cancelledRequest: true } },
  ]);
  // The mended list is saved as well, so the next opening has nothing left to mend.
  await vi.waitFor(async () => expect(await stored(chatId)).toEqual(["Go", "User cancelled request"]));
});

it("ends a turn that was interrupted here also when another device has asked something since", async () => {
  const chatId = await serviceChat();
  const call = { type: "tool-edit_project", toolCallId: "call", state: "input-available", input: {} };
  const reply = { id: "reply", role: "assistant", parts: [call] } as unknown as ChatMessage;
  // The reply to "Go" is unfinished although a whole turn follows it. Looking at the last message
  // alone would find nothing to close.
  await studio.api.saveChatMessages(chatId, [message("Go", 0), reply, message("And?", 2), message("Done", 3)]);
  const store = requireLocalProjectBridge();
  // The run names its question by the id that the message helper gives, "Go-0". That is how the
  // interrupted turn is found, and why the notice stands right after it and before "And?".
  await store.createAgentRun({ projectId, chatId, runId: uuid("e", 3), userMessageId: "Go-0" });
  await store.updateAgentRun({ runId: uuid("e", 3), lifecycle: "interrupted" });
  await open(chatId);
  const texts = ["Go", "The studio ended before the agent was done", "And?", "Done"];
  await vi.waitFor(async () => expect(await stored(chatId)).toEqual(texts));
});

it.each([
  ["this device", storedChat, ["Which mood?"]],
  ["the service", serviceChat, ["Which mood?"]],
  ["this device, after a word that was added", storedChat, ["waltz", "Which mood?"]],
])(
  "asks again what the agent had asked when the studio was loaded anew, and goes on with it: %s",
  async (_, newChat, [prompt, added]) => {
    const chatId = await newChat("Old", "Reply");
    await open(chatId);
    void send(prompt);
    // In the third case the agent first waits for its change to be approved. The added text is put
    // into that turn before the approval, so it is this text, containing "mood", that makes the
    // model ask its question.
    if (added) {
      const { stepId, payloadFingerprint } = await approval();
      await followUps.steer(added);
      getOperationConfirmationRegistry().approve(stepId, payloadFingerprint);
    }
    const { toolCallId } = await vi.waitUntil(() => registry.getSession(chatId)?.getSnapshot().pendingQuestion);
    // The page ends while the question is open and the run isn't finished. The new session must
    // show the question under the same tool call id, because the answer is given to that call.
    loadPageAnew();
    const session = await open(chatId);
    expect(session.getSnapshot().pendingQuestion?.toolCallId).toBe(toolCallId);
    session.answerQuestion(toolCallId, "mood", { kind: "freeform", text: "Dark" });
    expect(session.submitQuestionAnswers(toolCallId)).toBe(true);
    await resting(chatId);
    const all = ["Old", "Reply", prompt, ...(added ? [added] : []), "Done."];
    expect(shown(chatId)).toEqual(all);
    await vi.waitFor(async () => {
      // The turn has to be finished on both sides: no run is left open in the local store, and the
      // messages are saved in full.
      expect(await requireLocalProjectBridge().listNonterminalAgentRuns(projectId)).toEqual([]);
      expect(await stored(chatId)).toEqual(all);
    });
  },
);

it("asks again also when the service couldn't be read as the studio was loaded, but only what was asked here", async () => {
  const chatId = await serviceChat();
  await open(chatId);
  void send("Which mood?");
  const asked = () => registry.getSession(chatId)?.getSnapshot().pendingQuestion;
  const { toolCallId } = await vi.waitUntil(asked);
  // The service can fail in two ways, with no connection at all or with an answer of 503. Neither
  // says that the question is gone, so the run must not be ended because of it.
  for (const answer of [
    () => Promise.reject(new TypeError("Failed to fetch")),
    async () => new Response(null, { status: 503 }),
  ]) {
    loadPageAnew();
    vi.stubGlobal("fetch", answer);
    // The first look fails and the connection comes back afterwards. The second look finds the
    // question again, with the same tool call id.
    await open(chatId);
    vi.unstubAllGlobals();
    await transcripts.ensureLoaded();
    expect(asked()?.toolCallId).toBe(toolCallId);
  }

  loadPageAnew();
  await registry.awaitProjectReconciliation(projectId);
  const [question, reply] = (await chatStore.getState().loadChatMessages(chatId)) as [ChatMessage, ChatMessage];
  // Gives the stored question another tool call id and so turns it into one that was asked on
  // another device. It no longer fits the run that this device has left open.
  const parts = reply.parts.map((part) => ("toolCallId" in part ? { ...part, toolCallId: "elsewhere" } : part));
  await persistChatMessages(chatId, [
    { ...question, id: "elsewhere" },
    { ...reply, parts },
  ]);
  await open(chatId);
  // A question from elsewhere isn't offered here, and the run that was waiting for the former one
  // is ended, since nothing can answer it any more.
  expect(asked()).toBeNull();
  await vi.waitFor(async () =>
    expect(await requireLocalProjectBridge().listNonterminalAgentRuns(projectId)).toEqual([]),
  );
  // Where it was asked, it can still be answered. What was saved meanwhile is there with the second look.
  await chatStore.getState().loadChatMessages(chatId);
  expect(await chatStore.getState().loadChatMessages(chatId)).toMatchObject([{}, { parts }]);
});

it("opens a chat at once while the service doesn't answer whether another one still asks something", async () => {
  const [local, asking] = [await storedChat("Old", "Reply"), await serviceChat()];
  await open(asking);
  void send("Which mood?");
  await vi.waitUntil(() => registry.getSession(asking)?.getSnapshot().pendingQuestion);
  loadPageAnew();
  const held = Promise.withResolvers<Response>();
  // No request gets an answer until held is resolved. A local chat has to open all the same, so
  // opening it must not wait for what the service says about the other one.
  vi.stubGlobal("fetch", () => held.promise);
  await open(local);
  expect(shown(local)).toEqual(["Old", "Reply"]);

  const runs = () => requireLocalProjectBridge().listNonterminalAgentRuns(projectId);
  // As long as the service hasn't answered, the run stays open. Only the 404 settles that its
  // question is gone and lets the run end.
  expect(await runs()).toHaveLength(1);
  // It was deleted on another device.
  held.resolve(new Response(null, { status: 404 }));
  await vi.waitFor(async () => expect(await runs()).toEqual([]));
});

it("ends the turn in which a chat still asks something when that is deleted before anybody has opened it again", async () => {
  const chatId = await serviceChat();
  await open(chatId);
  void send("Which mood?");
  await vi.waitUntil(() => registry.getSession(chatId)?.getSnapshot().pendingQuestion);
  loadPageAnew();
  // Waits until the runs of the former page have been looked through. The one with the question
  // survives that, so it is the deletion alone that ends it.
  await registry.awaitProjectReconciliation(projectId);
  const runs = () => requireLocalProjectBridge().listNonterminalAgentRuns(projectId);
  expect(await runs()).toHaveLength(1);
  await registry.destroyChatSessionAndDrain(chatId);
  await vi.waitFor(async () => expect(await runs()).toEqual([]));
});

// Without parts there is no reply message, and an empty list gives a reply without content. In the
// third case the tool has answered but the agent hasn't said anything about it, so that turn isn't
// finished either.
it.each<[string, ChatMessage["parts"] | null]>([
  ["had been asked", null],
  ["had said anything", []],
  [
    "had seen what its tool answered",
    [
      { type: "step-start" },
      { type: "tool-edit_project", toolCallId: "c", state: "output-available", input: {}, output: {} },
    ],
  ],
])("says so when the studio was closed before the agent %s", async (_, parts) => {
  const chatId = await storedChat("Go");
  const stored = [message("Go", 0), ...(parts ? [{ ...message("", 1), parts }] : [])];
  await persistChatMessages(chatId, stored);
  const store = requireLocalProjectBridge();
  await store.recordChatUserMessage({ projectId, chatId, messageId: "Go-0", snippet: "Go", at: Date.now() });
  // With no run to tell of an interruption, the chat opens as it was stored and gets no notice.
  // This shows that the notice below comes from the run, not from the look of the messages.
  expect((await open(chatId)).getSnapshot().messages).toHaveLength(stored.length);
  await registry.destroyChatSessionAndDrain(chatId);
  const runId = crypto.randomUUID();
  await store.createAgentRun({ projectId, chatId, runId, userMessageId: "Go-0" });
  // "interrupted" leads to the notice that the studio ended, whereas a run marked "canceled" leads
  // to "User cancelled request".
  await store.updateAgentRun({ runId, lifecycle: "interrupted" });
  const { messages } = (await open(chatId)).getSnapshot();
  const notice = {
    parts: [{ text: "The studio ended before the agent was done" }],
    metadata: { cancelledRequest: true },
  };
  expect(messages).toMatchObject([...stored.map(() => ({})), notice]);
});

it("says that a turn has ended which a sign-in that ran out has cut off", async () => {
  const chatId = await storedChat("Go");
  await persistChatMessages(chatId, [message("Go", 0)]);
  const store = requireLocalProjectBridge();
  await store.recordChatUserMessage({ projectId, chatId, messageId: "Go-0", snippet: "Go", at: Date.now() });
  await store.createAgentRun({ projectId, chatId, runId: uuid("e", 4), userMessageId: "Go-0" });
  // The run is over but its notice was never stored, so the chat holds only the question. Opening
  // it adds the notice that is missing.
  await store.updateAgentRun({ runId: uuid("e", 4), lifecycle: "canceled" });
  await open(chatId);
  expect(shown(chatId)).toEqual(["Go", "User cancelled request"]);
});

it("ends a turn of this device whose end hasn't reached the service", async () => {
  const chatId = await serviceChat();
  const call = { type: "tool-edit_project", toolCallId: "call", state: "input-available", input: {} };
  const reply = { id: "reply", role: "assistant", parts: [call] } as unknown as ChatMessage;
  // The service still has the tool call without a result, while the run here says "canceled". The
  // local run decides, and the mended messages are also sent to the service.
  await studio.api.saveChatMessages(chatId, [message("Go", 0), reply]);
  const store = requireLocalProjectBridge();
  await store.createAgentRun({ projectId, chatId, runId: uuid("e", 2), userMessageId: "Go-0" });
  await store.updateAgentRun({ runId: uuid("e", 2), lifecycle: "canceled" });
  await open(chatId);
  await vi.waitFor(async () => expect(await stored(chatId)).toEqual(["Go", "User cancelled request"]));
});

it("knows what the agent has changed also when the sign-in ran out before the service heard of it", async () => {
  const chatId = await serviceChat();
  await open(chatId);
  const ask = globalThis.fetch;
  let questions = 0;
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    if (String(url).endsWith("/agent/chat")) questions += 1;
    // The first question reaches the model, which asks for the change of tempo. The second one
    // would carry the tool's result and is refused with 401, so only this device knows that the
    // change was made.
    return questions > 1 ? Response.json({}, { status: 401 }) : ask(url, init);
  });
  write(chatId, "Make it faster");
  await send();
  await vi.waitUntil(() => registry.getSession(chatId)?.getSnapshot().authError);
  await vi.waitUntil(async () => (await requireLocalProjectBridge().listNonterminalAgentRuns(projectId)).length === 0);
  vi.unstubAllGlobals();
  await registry.shutdown();
  loadPageAnew();
  await open(chatId);
  // The tool call must stand there with its success, not as cancelled, since the project really
  // has changed. Only the first two messages are looked at, so a notice after them doesn't matter.
  const reply = { parts: [{}, { state: "output-available", output: { status: "success" } }] };
  const messages = await chatStore.getState().loadChatMessages(chatId);
  expect(messages.slice(0, 2)).toMatchObject([{ role: "user" }, reply]);
});

it("sends what was written during a turn when the turn has ended", async () => {
  const chatId = await storedChat();
  await open(chatId);
  void send("slow");
  // Only the question is shown, so the agent is still at work and what is sent now has to wait.
  await vi.waitUntil(() => shown(chatId).length === 1);
  write(chatId, "First");
  const text = "First\n\nSecond";
  const { id, name } = testTrack(1);
  // The selection is taken down when a message is sent, not when its turn begins. "First" is
  // written with the track selected and "Second" without one, and selecting the track again before
  // they go out must not add it to "Second".
  selectionStore.setState({ trackId: id });
  expect(await send()).toBe(true);
  selectionStore.setState({ trackId: "" });
  expect([await send("Second"), draft(chatId)]).toEqual([true, undefined]);
  expect(waiting(chatId)).toMatchObject({ text, delivery: "queue" });
  selectionStore.setState({ trackId: id });
  // The four texts are "slow", its reply, both waiting messages joined by an empty line, and
  // "Hello!". One turn is made of the two.
  await vi.waitUntil(() => shown(chatId).length === 4);
  expect(registry.getSession(chatId)!.getSnapshot().messages[2]!.metadata?.pointedAt).toEqual([
    { said: "First", trackId: id, trackName: name, playheadBeat: 0 },
    { said: "Second", playheadBeat: 0 },
  ]);
  expect(shown(chatId)).toEqual(["slow", "I am thinking about it.", text, "Hello!"]);

  await resting(chatId);
  void send("waltz");
  const { stepId, payloadFingerprint } = await approval();
  // Unlike a queued message, this one joins the turn that is running. The turn is halted at its
  // approval, which leaves a moment to put it in.
  await followUps.steer("On the piano");
  expect(chatStore.getState().queuedFollowUpByChatId.get(chatId)?.delivery).toBe("steer");
  const release = holdReplies();
  getOperationConfirmationRegistry().approve(stepId, payloadFingerprint);
  // The reply is held, so the text must have been saved before the turn has ended. Seven texts in
  // the end are the four from before, "waltz", "On the piano" and "Done."
  await vi.waitUntil(async () => (await stored(chatId)).includes("On the piano"));
  release();
  await vi.waitUntil(() => shown(chatId).length === 7);
  expect([shown(chatId).slice(4, 6), chatStore.getState().queuedFollowUpByChatId.size]).toEqual([
    ["waltz", "On the piano"],
    0,
  ]);
});

it("takes what is written under a question as its answer", async () => {
  const chatId = await storedChat();
  const session = await open(chatId);
  const asked = () => vi.waitUntil(() => session.getSnapshot().pendingQuestion);
  const answers = () =>
    session
      .getSnapshot()
      .messages.flatMap(({ parts }) =>
        parts.flatMap((part) => ("output" in part ? (part.output as { data: unknown }).data : [])),
      );
  void send("mood");
  await asked();
  // The space at the end is written on purpose, and the answer is expected without it. The text
  // goes into the output of the question's tool call, so it neither stands as a message of its own
  // nor waits for the next turn.
  write(chatId, "neither, but louder ");
  expect([await send(), draft(chatId), waiting(chatId)]).toEqual([true, undefined, undefined]);
  await resting(chatId);
  expect(shown(chatId)).toEqual(["mood", "Done."]);
  expect(answers()).toEqual([{ responses: [{ questionId: "mood", kind: "answered", text: "neither, but louder" }] }]);
});

it("lets a message wait when one that had waited has begun while it was on its way", async () => {
  const chatId = await storedChat("Old", "Reply");
  await open(chatId);
  const notices: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => notices.push(message)));
  const { promise: isBound, resolve: bind } = Promise.withResolvers<boolean>();
  write(chatId, "Hi");
  // The promise stands for files that are still being attached. It keeps this message on its way
  // until the test has started another turn.
  const sent = send(undefined, { attachments: { ...createMessageAttachments([]), bind: () => isBound } });
  const attachments = createMessageAttachments([]);
  followUps.queue({ chatId, projectId, prompt: "slow", attachments, pointedAt: [], draftRevision: null });
  // Another turn takes the chat first. The delayed message finds it busy and joins the queue:
  // sending still counts as done, the composer stays empty and no notice appears.
  void followUps.start(chatId);
  await vi.waitUntil(() => registry.getSession(chatId)!.isBusy());
  bind(true);
  expect([await sent, draft(chatId), notices]).toEqual([true, undefined, []]);
  await vi.waitFor(() => expect(shown(chatId).slice(2)).toEqual(["slow", "I am thinking about it.", "Hi", "Hello!"]));
});

it("lets a message wait that is sent while the one before it is still on its way", async () => {
  const chatId = await storedChat();
  await open(chatId);
  const { promise: isBound, resolve: bind } = Promise.withResolvers<boolean>();
  write(chatId, "Hi");
  const first = send(undefined, { attachments: { ...createMessageAttachments([]), bind: () => isBound } });
  write(chatId, "And you?");
  // The first message hasn't begun its turn yet, so the chat doesn't look busy. The second one
  // must wait all the same, or it could overtake the first.
  expect([await send(), draft(chatId)]).toEqual([true, undefined]);
  bind(true);
  await first;
  await vi.waitFor(() => expect(shown(chatId)).toEqual(["Hi", "Hello!", "And you?", "Hello!"]));
});

it("has a file attached again whose copy wasn't kept until its message is sent", async () => {
  const chatId = await storedChat();
  const file = { attachmentId: uuid("a", 1), fileName: "Lead.mid", kind: "midi" } as ChatAttachmentData;
  composerAttachmentsStore.getState().restoreAttachments({ projectId, chatId }, [file]);
  // The composer still lists the file, but no copy of it can be found, so it can't be bound to the
  // message. The chip then says what the user can do about it.
  expect(await composerMessageAttachments(chatId)!.bind({ projectId, chatId })).toBe(false);
  const [chip] = composerAttachmentsStore.getState().composerAttachmentsByChatId.get(chatId)!;
  expect(attachmentErrorText(chip.status === "error" ? chip.error : "")).toBe("Attach it again");
});

it("sends a file once, though it stands in the composer until its message has gone", async () => {
  const chatId = await storedChat();
  await open(chatId);
  const file = { attachmentId: uuid("a", 1), fileName: "Lead.mid", kind: "midi" } as ChatAttachmentData;
  composerAttachmentsStore.getState().restoreAttachments({ projectId, chatId }, [file]);
  const { promise: isBound, resolve: bind } = Promise.withResolvers<boolean>();
  const press = () => send(undefined, { attachments: { ...composerMessageAttachments(chatId)!, bind: () => isBound } });
  write(chatId, "slow");
  const first = press();
  // The text went with the first press, and the file is still in the composer, though already on
  // its way. A second press therefore has nothing new to send.
  expect([await press(), waiting(chatId)]).toEqual([false, undefined]);
  write(chatId, "And you?");
  // New text makes a message of its own, but the file isn't taken a second time.
  expect([await press(), waiting(chatId)]).toMatchObject([true, { text: "And you?", attachments: [] }]);
  // Binding fails, so the first message isn't sent and its file stays in the composer. The message
  // that waited goes out on its own.
  bind(false);
  expect(await first).toBe(false);
  expect(composerMessageAttachments(chatId)?.data).toEqual([file]);
  await vi.waitFor(() => expect(shown(chatId)).toEqual(["And you?", "Hello!"]));
});

it("takes a message out of the composer at once, so that what is typed while it is on its way is the next one", async () => {
  const chatId = await storedChat();
  const session = await open(chatId);
  const sendTypingOn = async (message: string, next: string) => {
    const { promise: isBound, resolve: bind } = Promise.withResolvers<boolean>();
    write(chatId, message);
    const sending = send(undefined, { attachments: { ...createMessageAttachments([]), bind: () => isBound } });
    // Checked right after the call and without waiting for it. Were the composer emptied only at
    // the end, that would delete what the user has typed in the meantime.
    expect(draft(chatId)).toBeUndefined();
    write(chatId, next);
    bind(true);
    return sending;
  };
  expect([await sendTypingOn("Hi", "History"), draft(chatId)]).toEqual([true, "History"]);
  await resting(chatId);
  expect(shown(chatId)).toEqual(["Hi", "Hello!"]);

  // Stopped before it was sent, it comes back.
  page.intercept(async (name, _, call) => {
    // Stops the session at the moment the run is to be recorded, which is before the message has
    // been sent.
    if (name.endsWith("create-agent-run")) session.stop();
    return call();
  });
  // The returned text is put after what has been typed since, with an empty line between, so
  // neither replaces the other.
  expect([await sendTypingOn("Hi", "Then"), draft(chatId)]).toEqual([false, "Then\n\nHi"]);
});

it("sends what waits also when the turn before it was itself a waiting message, and was stopped", async () => {
  const chatId = await storedChat();
  const session = await open(chatId);
  void send("slow");
  await vi.waitUntil(() => shown(chatId).length === 1);
  await send("slow, too");
  // Three texts are "slow", its reply and "slow, too", so the message that had waited is now a
  // running turn itself. Stopping it must still start the next one.
  await vi.waitUntil(() => shown(chatId).length === 3);
  await send("Hi");
  cancelGeneration(session, transcripts);
  await vi.waitFor(() =>
    expect(shown(chatId).slice(2)).toEqual(["slow, too", "User cancelled request", "Hi", "Hello!"]),
  );
});

it("sends what waits also when the sign-in was renewed for the turn before it", async () => {
  const chatId = await storedChat();
  await open(chatId);
  const goOn = holdReplies();
  const ask = globalThis.fetch;
  // Holds one refusal. The first question takes it and gets a 401, and from then on pop returns
  // undefined, so the renewed attempt goes through to the held replies.
  const refusals = [Response.json({ error: "Unauthorized" }, { status: 401 })];
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    const refusal = String(url).endsWith("/agent/chat") && refusals.pop();
    return refusal || ask(url, init);
  });
  void send("Good morning");
  // The second text is the beginning of the held reply, so the renewed turn is under way when "Hi"
  // is sent.
  await vi.waitUntil(() => shown(chatId).length === 2);
  await send("Hi");
  goOn();
  await vi.waitFor(() => expect(shown(chatId)).toEqual(["Good morning", "Hello!", "Hi", "Hello!"]));
});

it("sends nothing that waits in a chat that is being deleted", async () => {
  const chatId = await storedChat();
  await open(chatId);
  void send("slow");
  await vi.waitUntil(() => shown(chatId).length === 1);
  await send("faster");
  // The callback runs while the deletion is going on. Even opening the chat anew and starting its
  // follow-ups by hand must not send anything then, and the waiting message stays where it is.
  await registry.deleteChat(chatId, async () => {
    await open(chatId);
    await followUps.start(chatId);
    // Whether the end of the first one is shown already depends on who is faster.
    expect([shown(chatId).includes("faster"), waiting(chatId)?.text]).toEqual([false, "faster"]);
  });
});

it("adds a message to the one that waits, and what is too much of its files to the next", async () => {
  const chatId = await storedChat();
  await open(chatId);
  void send("slow");
  await vi.waitUntil(() => shown(chatId).length === 1);
  // The files are named "1" to "6". "First" takes two and "Second" four, and since one message
  // holds five here, "6" goes back to the composer.
  const files = Array.from("123456", (attachmentId) => ({ attachmentId }) as ChatAttachmentData);
  await send("First", { attachments: createMessageAttachments([], files.slice(0, 2)) });
  await send("Second", { attachments: createMessageAttachments([], files.slice(2)) });
  const { composerAttachmentsByChatId } = composerAttachmentsStore.getState();
  expect(composerAttachmentsByChatId.get(chatId)).toMatchObject([{ attachmentId: "6" }]);
  expect(waiting(chatId)?.attachments).toEqual(files.slice(0, 5));
  write(chatId, "Third");
  // The composer's own text comes first, followed by what had waited, and the queue is empty
  // afterwards.
  followUps.returnToComposer();
  expect([waiting(chatId), draft(chatId)]).toEqual([undefined, "Third\n\nFirst\n\nSecond"]);
});

it("gives a message back that was stopped, or left behind, before it was sent", async () => {
  const [chatId, other] = [await storedChat("Old"), await storedChat()];
  const session = await open(chatId);
  const created = Promise.withResolvers<void>();
  page.intercept(async (name, _, call) => {
    if (name.endsWith("create-agent-run")) await created.promise;
    return call();
  });
  write(chatId, "Mine");
  // Remembers how many calls there have been, so that the wait below doesn't take an earlier run
  // for this one.
  const called = page.calls.length;
  const sending = send();
  await vi.waitUntil(() => page.calls.includes("create-agent-run", called));
  write(chatId, "Next");
  // The message has left the composer but its run hasn't been recorded, so it can still be given
  // back whole. It comes after "Next", and the transcript is as before.
  session.stop();
  created.resolve();
  expect([await sending, shown(chatId), draft(chatId)]).toEqual([false, ["Old"], "Next\n\nMine"]);

  const restore = vi.fn();
  const attachments = { ...createMessageAttachments([]), restore };
  attachments.bind = async () => {
    // Opens another chat while the files are being bound. The message goes back to the chat in
    // which it was written, its files are restored once, and the other chat's composer stays
    // empty.
    await open(other);
    return true;
  };
  session.setMessages(withOptimisticMessage("Suggested", "first"));
  expect(await send("Suggested", { attachments, messageId: "first" })).toBe(false);
  expect([draft(chatId), draft(other), restore.mock.calls.length]).toEqual(["Next\n\nMine\n\nSuggested", undefined, 1]);
  expect(shown(chatId)).toEqual(["Old"]);
});

/** What it answers ends the page, and loads the next one. */
function keepTexts(): () => void {
  // A map stands in for the browser's storage. The returned function throws the drafts in memory
  // away and reads them from there, so that only what was really written down survives.
  const kept = new Map<string, string>();
  const setItem = (key: string, value: string) => void kept.set(key, value);
  vi.stubGlobal("localStorage", { getItem: (key: string) => kept.get(key) ?? null, setItem });
  return () => {
    loadPageAnew();
    chatStore.setState({ ...NO_DRAFTS, ...readUnsentTexts(studio.user.id) });
  };
}

it("gives a message back that was shown, but never reached the service, when the page is loaded anew", async () => {
  const reload = keepTexts();
  const chatId = await serviceChat("before", "yes");
  await open(chatId);
  const ask = globalThis.fetch;
  let isOnline = false;
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    // Only the question to the agent fails. Messages can still be loaded, so the chat opens as
    // usual after the page has been loaded anew.
    if (!isOnline && String(url).endsWith("/agent/chat")) throw new TypeError("Failed to fetch");
    return ask(url, init);
  });
  write(chatId, "A long idea");
  await send();
  // The message is shown as sent and has left the composer, though the service has never had it.
  // After the reload it must be in the composer again and gone from the transcript.
  expect([shown(chatId), draft(chatId)]).toEqual([["before", "yes", "A long idea"], undefined]);
  reload();
  isOnline = true;
  await open(chatId);
  expect([shown(chatId), draft(chatId)]).toEqual([["before", "yes"], "A long idea"]);

  await send();
  expect(await stored(chatId)).toContain("A long idea");
  // The note of what is on its way has to go once the message has arrived, otherwise the next load
  // of the page would give it back a second time.
  await vi.waitUntil(() =>
    [...chatStore.getState().sendingByMessageId.values()].every((each) => each.chatId !== chatId),
  );
});

it("has what was written and stands in no conversation yet when the page is loaded anew", async () => {
  const reload = keepTexts();
  const chatId = await storedChat("Old");
  await open(chatId);
  const created = Promise.withResolvers<void>();
  page.intercept(async (name, _, call) => {
    if (name.endsWith("create-agent-run")) await created.promise;
    return call();
  });
  write(chatId, "On its way");
  const file = { attachmentId: "hum", fileName: "hum.wav", kind: "audio" } as ChatAttachmentData;
  const called = page.calls.length;
  const sending = send(undefined, { attachments: createMessageAttachments([], [file]) });
  await vi.waitUntil(() => page.calls.includes("create-agent-run", called));
  const next = { attachmentId: "riff", fileName: "riff.mid", kind: "midi" } as ChatAttachmentData;
  await send("Waiting", { attachments: createMessageAttachments([], [next]) });
  // Three texts now stand in different places: one is on its way, one waits and one is still being
  // written. After the reload they are joined in this order, with the files of the first two
  // beside them.
  write(chatId, "Waiting for half a");
  reload();
  const invoke = vi.fn(async () => ({ ok: true }));
  Object.assign(globalThis.corvaneDesktop!, { chatAttachments: { invoke } });
  await open(chatId);
  expect(draft(chatId)).toBe("On its way\n\nWaiting\n\nWaiting for half a");
  expect(composerAttachmentsStore.getState().composerAttachmentsByChatId.get(chatId)).toMatchObject([
    { data: file },
    { data: next },
  ]);
  // Otherwise they would be kept for good, also when the user takes them out of the message.
  for (const id of ["hum", "riff"]) {
    expect(invoke).toHaveBeenCalledWith("chatattachments/unbind", projectId, chatId, [id]);
  }
  Object.assign(globalThis.corvaneDesktop!, { chatAttachments: undefined });
  // Lets the former page's sending come to its end, so that it doesn't run on into the next part.
  page.intercept(null);
  created.resolve();
  await sending;

  write(chatId, "");
  const release = holdReplies();
  void send("slow");
  // Once the question is in the conversation, it must not return to the composer as well, even
  // though its reply is still held.
  await vi.waitUntil(async () => (await stored(chatId)).includes("slow"));
  reload();
  await open(chatId);
  expect(draft(chatId)).toBeUndefined();
  release();

  // It was still in the composer as the page ended.
  const other = await storedChat("Old");
  write(other, "Louder ");
  // Puts the same text both on its way and in the composer, as when the page ends between the two
  // steps. It must come back once, not doubled.
  chatStore.getState().beginSending("louder", { projectId, chatId: other, text: "Louder ", attachments: [] });
  reload();
  await open(other);
  expect(draft(other)).toBe("Louder ");
});

it("takes files for the chat of a project that is still being opened", async () => {
  chatStore.setState({ currentChatId: null });
  initializationStore.setState({ bootstrapStatus: "loading" });
  // Asked before there is a chat, and answered only when one has been opened. The chat that was
  // being opened gets the files, so none is created for them.
  const target = comingAttachmentTarget();
  chatStore.setState({ currentChatId: "coming" });
  expect(await target).toEqual({ projectId, chatId: "coming" });

  chatStore.setState({ currentChatId: null });
  const createChat = vi.spyOn(chatStore.getState(), "createChat");
  createChat.mockImplementation(async () => {
    // The pause makes creating a chat take a moment, so the second file asks while the first one's
    // chat is still being made. Both must get the same chat from a single call.
    await new Promise((resolve) => setTimeout(resolve));
    chatStore.setState({ currentChatId: "new" });
    return { id: "new" } as never;
  });
  // Files may come one by one, and all belong to the same message.
  const withoutChats = Promise.all([comingAttachmentTarget(), comingAttachmentTarget()]);
  initializationStore.setState({ bootstrapStatus: "ready" });
  expect(await withoutChats).toEqual(Array(2).fill({ projectId, chatId: "new" }));
  expect(createChat).toHaveBeenCalledOnce();
  createChat.mockRestore();
});

it("says why a message couldn't be sent, also one that had waited, and keeps both", async () => {
  const chatId = await storedChat("Old");
  await open(chatId);
  const notices: string[] = [];
  const forget = onHistoryNotice(({ message }) => notices.push(message));
  page.intercept(async (name, _, call) => {
    if (name.endsWith("create-agent-run")) throw new Error("ENOSPC: no space left on device, write");
    return call();
  });
  write(chatId, "Mine");
  // The error reaches the caller, and the user gets a notice in plain words in place of the
  // system's own text. The message returns to the composer and leaves the transcript.
  await expect(send()).rejects.toThrow();
  expect([notices, shown(chatId), draft(chatId)]).toEqual([["The disk is full."], ["Old"], "Mine"]);

  followUps.queue({
    chatId,
    projectId,
    prompt: "Next",
    attachments: createMessageAttachments([]),
    pointedAt: [],
    draftRevision: null,
  });
  await followUps.start(chatId);
  forget();
  // The second notice belongs to the queued message, which keeps its place in the queue so that it
  // can be tried again.
  expect([notices.length, waiting(chatId)?.text]).toEqual([2, "Next"]);
});

it("asks before a project is left at work, and keeps what the agent has said", async () => {
  const [chatId, target] = [await storedChat("Old", "Reply"), uuid("f", 900)];
  await open(chatId);
  const { state, requestProjectSwitch, stay, switchAnyway } = createProjectSwitch(registry);
  const setProject = vi.fn((id: string) => sessionStore.setState({ projectId: id }));
  projectStore.setState({ setProject });
  const navigate = createProjectNavigation(registry, requestProjectSwitch);
  const goOn = holdReplies();
  void send("slow");
  // The four texts are "Old", "Reply", "slow" and the beginning of the held reply, so there is
  // something to keep when the project is left.
  await vi.waitUntil(() => shown(chatId).length === 4);
  const replaced = navigate("elsewhere", "Elsewhere");
  await vi.waitUntil(() => state.getState().request);
  // A second request takes the place of the first, which then ends as "cancelled". Otherwise its
  // caller would wait for good.
  const stayed = navigate(target, "Target");
  expect(await replaced).toBe("cancelled");
  stay();
  expect([await stayed, registry.isChatGenerating(chatId), setProject.mock.calls]).toEqual(["cancelled", true, []]);

  await send("Waits");
  const left = navigate(target, "Target");
  await vi.waitUntil(() => state.getState().request);
  const switched = switchAnyway();
  // While the switch is being carried out, a further request is turned down at once and can't
  // change where it leads.
  expect(await navigate("elsewhere", "Elsewhere")).toBe("cancelled");
  await switched;
  expect([await left, sessionStore.getState().projectId, registry.getSession(chatId)]).toEqual([
    ...["completed", target, undefined],
  ]);
  goOn();
  await new Promise((resolve) => setTimeout(resolve, 200));
  const kept = await stored(chatId);
  // The five texts are the first three, the part of the reply that was already there, and the
  // notice. The wait before gives the released rest of the reply time to arrive, and it must add
  // nothing.
  expect([kept.slice(0, 3), kept.at(-1), kept.length]).toEqual([["Old", "Reply", "slow"], "User cancelled request", 5]);
  // The waiting message isn't sent on leaving and is still there for a return. The follow-ups must
  // not stay blocked for the project either.
  expect(chatStore.getState().queuedFollowUpByChatId.get(chatId)?.text).toBe("Waits");
  expect([registry.isFollowUpDrainSuppressed(projectId), state.getState()]).toEqual([
    ...[false, { request: null, isSwitching: false }],
  ]);
});

it("says why the agent can't be asked in a project that was deleted on another device, and what can be done", async () => {
  const chatId = await serviceChat("Old", "Reply");
  // The service knows the project under another id than this test does, so it is asked for the
  // chat first.
  await studio.api.deleteProject((await studio.api.getChat(chatId)).projectId);
  await open(chatId);
  const reason = expect.stringMatching(/deleted on another device.*duplicate it as a new project/);
  expect(shown(chatId)).toEqual([reason]);
  chatStore.setState({ currentChatId: null });
  // The same reason must be given when no chat is open and the user tries to begin one.
  await expect(ensureProject({} as never)).rejects.toThrow();
  expect(preparationFailureIn(projectId)).toEqual(reason);
});

it("says so when a chat that is still listed was deleted on another device", async () => {
  const chatId = await serviceChat("Old", "Reply");
  const project = await studio.api.getProject((await studio.api.getChat(chatId)).projectId);
  // The service doesn't know the project by this test's id. The mocked answer says once that the
  // project still exists, so that only the chat counts as deleted.
  vi.spyOn(getAgentApiService(), "getProject").mockResolvedValueOnce(project);
  await studio.api.deleteChat(chatId);
  await open(chatId);
  expect(shown(chatId)).toEqual([expect.stringMatching(/^This chat was deleted on another device.*New agent/)]);
});

it("says that the project was deleted also in a chat that couldn't be loaded before", async () => {
  const chatId = await serviceChat("Old", "Reply");
  // Fails a single time, so the chat first shows the general failure. Once it is known that the
  // project was deleted, that reason must take its place, since trying again would not help.
  const load = vi.spyOn(getAgentApiService(), "loadChatMessages").mockRejectedValueOnce(new Error("Out of reach"));
  await open(chatId);
  load.mockRestore();
  expect(shown(chatId)).toEqual(["Failed to load chat messages. Please retry."]);
  await studio.api.deleteProject((await studio.api.getChat(chatId)).projectId);
  await transcripts.keepHere();
  expect(shown(chatId)).toEqual([expect.stringContaining("deleted on another device")]);
});

it("keeps the open chat of a project that was deleted on another device, with all that is written in it from then on", async () => {
  const chatId = await serviceChat("Old", "Reply");
  // A title and a mark that differ from what the service returned, to show that they are kept
  // along with the messages.
  const given = { title: "Verse ideas", metadata: { pinned: true } };
  const chats = chatStore.getState().availableChats.map((chat) => ({ ...chat, ...given }));
  chatStore.setState({ chatsByProjectId: new Map([[projectId, chats]]), availableChats: chats });
  await open(chatId);
  await studio.api.deleteProject((await studio.api.getChat(chatId)).projectId);
  // The list may be read again before the studio knows why it is empty.
  await chatStore.getState().loadChatsForProject(projectId, { force: true });
  await transcripts.keepHere();
  // As its view does.
  registry.getSession(chatId)!.updateConfig({ persistenceMode: persistenceModeOf(projectId, chatId) });
  await send("Hi");
  await resting(chatId);
  loadPageAnew();
  // Empties both collections, so that the chat can only come from what the device has stored.
  chatStore.setState({ availableChats: [], chatsByProjectId: new Map() });
  await chatStore.getState().loadChats(projectId);
  await open(chatId);
  expect(shown(chatId)).toEqual(["Old", "Reply", "Hi", "Hello!"]);
  expect(chatStore.getState().availableChats).toMatchObject([{ id: chatId, ...given }]);
});

it("keeps it here also when the list of chats was asked for before and comes after", async () => {
  const chatId = await serviceChat("Old", "Reply");
  await open(chatId);
  await studio.api.deleteProject((await studio.api.getChat(chatId)).projectId);
  // One promise tells that the list has been asked for, the other holds its answer back. The chat
  // is taken over in between, and the empty list that arrives afterwards must not remove it.
  const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<{ chats: [] }>()];
  const listChats = vi.spyOn(getAgentApiService(), "listChats").mockImplementation(() => {
    asked.resolve();
    return answered.promise;
  });
  const loaded = chatStore.getState().loadChats(projectId);
  await asked.promise;
  await transcripts.keepHere();
  answered.resolve({ chats: [] });
  await loaded;
  listChats.mockRestore();
  expect(persistenceModeOf(projectId, chatId)).toBe("client");
});

it.each<[string, number, () => Promise<unknown>]>([
  ["before this device's own are read", 0, () => chatStore.getState().loadChatsForProject(projectId, { force: true })],
  ["after that", 1, () => chatStore.getState().loadChats(projectId)],
])("keeps it here also while the chats are being listed, %s", async (_, callsBefore, load) => {
  const chatId = await serviceChat("Old", "Reply");
  await open(chatId);
  await studio.api.deleteProject((await studio.api.getChat(chatId)).projectId);
  const bridge = requireLocalProjectBridge();
  const listChats = vi.spyOn(getAgentApiService(), "listChats").mockImplementation(async () => {
    const listCommands = vi.spyOn(bridge, "listPendingChatCommands");
    // Sets at which reading of the pending commands the chat is taken over: with 0 it happens
    // during the first one, with 1 the first passes and it happens during the second.
    for (let call = 0; call < callsBefore; call += 1) listCommands.mockResolvedValueOnce([]);
    listCommands.mockImplementationOnce(async () => {
      await transcripts.keepHere();
      return [];
    });
    return { chats: [] };
  });
  await load();
  listChats.mockRestore();
  expect(persistenceModeOf(projectId, chatId)).toBe("client");
});

it("says why the first message of a project couldn't be sent only in that project", async () => {
  chatStore.setState({ currentChatId: null });
  const createChat = vi.spyOn(chatStore.getState(), "createChat");
  createChat.mockRejectedValue(new Error("This project was not found."));
  await expect(ensureProject({} as never)).rejects.toThrow();
  // The reason belongs to the project in which sending has failed, and another project gets null.
  expect([projectId, "another"].map(preparationFailureIn)).toEqual(["This project was not found.", null]);
  // A failed connection is worded differently from a refusal by the service: the text says that a
  // connection is needed and that the message can be sent again.
  createChat.mockRejectedValue(new TypeError("Failed to fetch"));
  await expect(ensureProject({} as never)).rejects.toThrow();
  expect(preparationFailureIn(projectId)).toMatch(/needs a connection.*send it again/);
  createChat.mockRestore();
});

it("opens the project that was made for a first message at the next try when it couldn't be opened", async () => {
  sessionStore.setState({ projectId: "" });
  const done: string[] = [];
  let tryAgain = () => {};
  const openers: Parameters<typeof ensureProject>[0] = {
    async createAndOpenNewProject({ navigateToProject }) {
      done.push("made");
      const { id, name } = await projectStore.getState().createProject("New");
      await navigateToProject(id, name, () => void done.push("track"));
    },
    async navigateToProject(_, name, afterOpen) {
      done.push(name);
      // Two entries, "made" and "New", are there only at the first attempt, so opening fails once
      // and works from then on.
      if (done.length === 2) throw new Error("The disk is full.");
      await afterOpen?.();
      return "completed";
    },
    notify(_, text, action) {
      done.push(text);
      // Keeps what the notice offers, so the test can press it later as the user would.
      tryAgain = action!.run;
    },
  };
  expect(await ensureProject(openers)).toBe("");
  tryAgain();
  await ensureProject(openers);
  const opened = ["New", "track"];
  // "made" stands there once. Both the offered action and the next try open the project that
  // already exists, each adding "New" and "track".
  expect(done).toEqual(["made", "New", "The project couldn’t be opened. The disk is full.", ...opened, ...opened]);

  // Another message from the start page is about another project.
  projectStore.setState(({ projects }) => ({ projects: projects.map((each) => ({ ...each, openedAt: "later" })) }));
  await ensureProject(openers);
  expect(done.slice(7)).toEqual(["made", expect.stringMatching(/^New./), "track"]);
});

it("tells who asked why a project couldn't be left, and stays in it", async () => {
  const chatId = await storedChat();
  await open(chatId);
  const { state, requestProjectSwitch, switchAnyway } = createProjectSwitch(registry);
  const goOn = holdReplies();
  void send("slow");
  await vi.waitUntil(() => registry.isChatGenerating(chatId));
  const refused = requestProjectSwitch("elsewhere", "Elsewhere", () => Promise.reject(new Error("The disk is full.")));
  // Both are awaited together, so that the rejection is already expected when the switch carries
  // it out. Afterwards no request is left over and the project is the same.
  await Promise.all([expect(refused).rejects.toThrow("The disk is full."), switchAnyway()]);
  goOn();
  expect([state.getState(), sessionStore.getState().projectId]).toEqual([
    ...[{ request: null, isSwitching: false }, projectId],
  ]);
});

it("goes on from an earlier message, once, with or without what the agent did since", async () => {
  const memory = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => memory.get(key) ?? null,
    setItem: memory.set.bind(memory),
  });
  const chatId = await storedChat();
  await open(chatId);
  // The track is selected just while the first message is sent. At the end, the edited message
  // must still point at it, though nothing is selected then.
  selectionStore.setState({ trackId: testTrack(1).id });
  await send("faster");
  selectionStore.setState({ trackId: "" });
  await vi.waitUntil(() => shown(chatId).includes("Done."));
  await resting(chatId);
  const tempo = async () =>
    (await requireLocalProjectBridge().getProjectState(projectId))?.workingSnapshot.project.tempo;
  expect(await tempo()).toBe(140);
  await chatTaskLists.replaceTaskList({ chatId, projectId, tasks: [{ content: "Faster still", status: "pending" }] });

  const turns = await requireLocalProjectBridge().listAgentMutationTurns(projectId);
  const editor = createHistoricalMessageEditor({
    registry,
    turns: () => turns,
    settings: () => settings,
    updateUserSettings: vi.fn(),
    sendPreparedMessage: (edit, preparedRun) =>
      send(edit.replacementText, { preparedHistoricalMessage: { ...edit, preparedRun } }),
  });
  const first = () => registry.getSession(chatId)!.getSnapshot().messages[0]!.id;
  // Changes that still have to reach the service stand in the way of an edit. Once the project is
  // marked "local_only" below, the same count no longer stops it.
  syncStore.setState({ projectSyncPendingCount: 1 });
  editor.start(first());
  await editor.submit(first(), "Hi there");
  expect(editor.state.getState().error).toBe("Wait for pending changes to sync before editing a previous message.");
  projectStore.setState({ projects: [{ id: projectId, name: "Song", lifecycle: "local_only" }] });

  const requests: { runId: string; clientOpId: string }[] = [];
  let refusal = "Other clips are there by now. Move them away, then try again.";
  page.intercept(async (name, args, call) => {
    if (!name.endsWith("prepare-historical-message-edit")) return call();
    // The first attempt is refused before anything has been done, and the reason is shown as the
    // store gives it.
    if (refusal) return { ok: false, error: { code: "AGENT_REVERT_REJECTED", message: refusal } };
    requests.push(args[0] as (typeof requests)[number]);
    const answer = await call();
    // Here the edit has been prepared in the store and only the answer is lost. The next attempt
    // must carry the same run id, so that the store can tell that it is the same edit and doesn't
    // take the changes back twice.
    if (requests.length === 1) throw new Error("The answer was lost");
    Object.assign((answer as { data: { revert: object } }).data.revert, { leavesNotes: true });
    return answer;
  });
  const notices: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => notices.push(message)));
  await editor.submit(first(), "Hi there");
  expect(editor.state.getState().asked).toMatchObject({ replacementText: "Hi there" });
  // The choice is remembered, so the submissions after it go ahead without asking again.
  await editor.choose("revert", true);
  expect(editor.state.getState()).toMatchObject({ error: refusal });
  refusal = "";
  await editor.submit(editor.state.getState().editingMessageId!, "Hi there");
  expect(editor.state.getState()).toMatchObject({ error: "Unable to submit this edit. Please try again." });
  const edited = editor.state.getState().editingMessageId!;
  await editor.submit(edited, "Hi there");
  expect(editor.state.getState()).toMatchObject({ error: null, editingMessageId: null, isBusy: false });
  expect(requests[0]!.runId).toBe(requests[1]!.runId);
  // Other people's studios go by it when they take back what they have done in between.
  const [edit] = turns.flatMap(({ mutations }) => mutations);
  expect(editsTakenBackBy(requests[1]!.clientOpId, [edit!.receiptReference])).toEqual([edit!.receiptReference]);
  expect(notices).toEqual([expect.stringContaining("except for notes")]);
  await vi.waitUntil(() => shown(chatId).length === 2);
  // The earlier turn is gone from the transcript and the tempo is back from 140 to 120. The task
  // list that belonged to that turn is emptied as well.
  expect([shown(chatId), await tempo()]).toEqual([["Hi there", "Hello!"], 120]);
  expect(readChatTaskList(chatStore.getState(), chatId, projectId)?.tasks).toEqual([]);
  expect(registry.getSession(chatId)!.getSnapshot().messages[0]!.metadata?.pointedAt).toMatchObject([
    { trackName: testTrack(1).name },
  ]);

  const idleError = "This chat must be idle before editing a previous message.";
  await resting(chatId);
  editor.start(first());
  const goOn = holdReplies();
  void send("slow");
  await vi.waitUntil(() => registry.getSession(chatId)!.isBusy());
  await editor.submit(first(), "Not now");
  expect(editor.state.getState().error).toBe(idleError);
  goOn();
  await resting(chatId);

  // A turn in another chat of the same project waits for approval. That is enough to refuse the
  // edit here, although this chat itself is at rest.
  const other = await storedChat();
  await open(other);
  void send("waltz");
  await approval();
  await open(chatId);
  editor.start(first());
  await editor.submit(first(), "Once more");
  expect(editor.state.getState().error).toBe(idleError);
  await registry.destroyChatSessionAndDrain(chatId);
  // Destroying this chat's session leaves the confirmation of the other chat open.
  expect(getOperationConfirmationRegistry().getSnapshot()).toHaveLength(1);
});

it("says that going on from an earlier message overwrote later edits only where there were some", async () => {
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: vi.fn(), removeItem: vi.fn() });
  projectStore.setState({ projects: [{ id: projectId, name: "Song", lifecycle: "local_only" }] });
  const notices: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => notices.push(message)));
  const track = { entityType: "track", entityId: testTrack(1).id };
  // Three kinds of thing in the way: something recorded, which is asked about but brings no
  // notice, something that comes back, which needs neither, and a later edit, which is asked about
  // and reported afterwards.
  for (const [inTheWay, isAsked, said] of [
    [{ ...track, isRecorded: true }, true, []],
    [{ ...track, returningName: "Bass" }, false, []],
    [track, true, ["Reverted and overwrote later edits to affected entities."]],
  ] as const) {
    const chatId = await storedChat();
    await open(chatId);
    await send("faster");
    await vi.waitUntil(() => shown(chatId).includes("Done."));
    await resting(chatId);
    let affectedEntities: readonly object[] = [inTheWay];
    page.intercept(async (name, args, call) => {
      // Only attempts that aren't forced get the made-up conflict. A forced one reaches the real
      // store and takes the change back.
      const isGuarded =
        name.endsWith("prepare-historical-message-edit") && (args[0] as { mode: string }).mode !== "force";
      const conflict = { status: "conflict", receiptReference: "x", conflicts: [inTheWay], affectedEntities };
      return isGuarded ? { ok: true, data: { status: "conflict", conflict } } : call();
    });
    const editor = createHistoricalMessageEditor({
      registry,
      turns: () => [],
      settings: () => ({ suppress_force_revert_warning: !isAsked }),
      updateUserSettings: vi.fn(),
      sendPreparedMessage: (edit, preparedRun) =>
        send(edit.replacementText, { preparedHistoricalMessage: { ...edit, preparedRun } }),
    });
    const { id } = registry.getSession(chatId)!.getSnapshot().messages[0]!;
    editor.start(id);
    await editor.submit(id, "Hi there");
    await editor.choose("revert", false);
    expect(editor.state.getState().conflict !== null).toBe(isAsked);
    if (isAsked) {
      // Another person has put something on the track since.
      affectedEntities = [inTheWay, { entityType: "clip", entityId: testTrack(2).id, goesWithTrack: true }];
      await editor.force(false);
      expect(editor.state.getState().conflict?.entities).toEqual(affectedEntities);
    }
    await editor.force(false);
    // Taking the notices out empties the list, so the next round starts without those of this one.
    expect([editor.state.getState().error, notices.splice(0)]).toEqual([null, said]);
    await resting(chatId);
  }
});

it("goes on after the user's answers also when they look at another chat", async () => {
  const chatId = await storedChat();
  // Which chat is shown makes no difference, because the continuation is built from the ids that
  // are passed in. Another project does end it, and the answer is then null.
  chatStore.setState({ currentChatId: "another" });
  const chat = { chatId, projectId };
  expect(await questionContinuation(desk, chat)).toMatchObject({ ...chat, persistenceMode: "client" });
  sessionStore.setState({ projectId: "another" });
  expect(await questionContinuation(desk, chat)).toBeNull();
});
