// The chat's provider with the plainest views that can use it: a list of chats, the messages and a composer.
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { openSong, testProject } from "@corvane/page/testing/mount";
import { Button } from "@corvane/page/ui";
import { confirmedRevision } from "@corvane/project-ops";
import { useState } from "react";
import { chatStore } from "../../../../state/index.ts";
import { ForceRevertDialog, useChatContext, useProjectNavigation } from "../../../index.ts";
import { mountChatPage, openSongWithChats } from "../mountChatPage.tsx";

/**
 * Shows the provider's state as plain text and roles, and hands each button straight to one action
 * of the chat context or the navigation. It keeps nothing of the chat itself; its one piece of own
 * state is whether the dialog is open.
 */
function Panel() {
  const chat = useChatContext();
  const { navigateToProject } = useProjectNavigation();
  const [isForcing, setForcing] = useState(false);
  // The text field reads its draft from the store by chat id, so switching chats switches the
  // draft too, and a draft that the provider puts back shows up here.
  const drafts = chatStore.use.composerDraftsByChatId();
  const { currentChatId, messages } = chat;
  // Parts that aren't text yield an empty array, which flatMap drops. Two messages "Old" and "Hi"
  // come out as "Old | Hi".
  const texts = messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "text" ? part.text : [])));
  // Edit and Submit both act on the first message of the open chat; without messages they pass an
  // empty id.
  const first = messages[0]?.id ?? "";
  return (
    <main style={{ padding: 16 }}>
      {chat.availableChats.map(({ id, title }) => (
        <Button key={id} aria-pressed={id === currentChatId} onClick={() => chat.switchChat(id)}>
          {title}
        </Button>
      ))}
      <output>{chat.isLoadingMessages ? "loading" : texts.join(" | ")}</output>
      <p role="status">{chat.isAssistantBusy ? "busy" : "idle"}</p>
      <p role="alert">{chat.historicalMessageEditError}</p>
      <textarea
        aria-label="Message"
        value={(currentChatId && drafts.get(currentChatId)) || ""}
        onChange={({ target }) => chatStore.getState().setComposerDraft(currentChatId!, target.value)}
      />
      <Button onClick={() => void chat.onSendMessage()}>Send</Button>
      <Button onClick={chat.cancelGeneration}>Stop</Button>
      <Button onClick={() => chat.startHistoricalMessageEdit(first)}>Edit</Button>
      <Button onClick={() => void chat.submitHistoricalMessageEdit(first, "Hi again")}>Submit</Button>
      <Button onClick={() => void navigateToProject("elsewhere", "Elsewhere")}>Leave</Button>
      <Button onClick={() => setForcing(true)}>Force</Button>
      {isForcing && (
        <ForceRevertDialog
          entities={[
            { entityType: "automation_lane", entityId: "volume" },
            { entityType: "track", entityId: "lead", returningName: "Lead" },
            { entityType: "clip", entityId: "take", goesWithTrack: true },
            { entityType: "clip", entityId: "song", isRecorded: true },
          ]}
          onCancel={() => setForcing(false)}
          onForce={() => setForcing(false)}
        />
      )}
    </main>
  );
}

/** As the studio finds it after it was killed, and can't ask the service which chat was open. Answers how many turns are at work. */
async function openWithLeftTurn(): Promise<() => Promise<number>> {
  // New ids on each call keep this project and its chat apart from those that earlier calls have
  // stored.
  const song = testProject(crypto.randomUUID(), [], []);
  const { projectId } = song;
  const store = requireLocalProjectBridge();
  const chatId = crypto.randomUUID();
  await store.seedProjectStateIfAbsent(song, confirmedRevision(song.revision));
  await store.mergeCloudBackedDiscovery({ projectId, name: "Left" });
  await store.createLocalChat({ projectId, chatId, title: "Left" });
  // Nothing here ends this run, so it stands for the turn that was at work when the studio was
  // killed. No message with the id "left" is stored beside it.
  await store.createAgentRun({ projectId, chatId, runId: crypto.randomUUID(), userMessageId: "left" });
  // Cleared before the song opens, so that neither the chat list nor the current chat gives away
  // which chat the run belongs to.
  chatStore.setState({ availableChats: [], currentChatId: null });
  await openSong(song);
  sessionStore.setState({ projectId, projectName: "Left" });
  // Asks the store anew on each call, so a caller can watch the count change after the page has
  // dealt with the run.
  return async () => (await store.listNonterminalAgentRuns(projectId)).length;
}

/**
 * Goes to the second chat only. "New Chat" is shown first and is stored without messages, so "Old"
 * appears once the user switches to "Other".
 */
const messages = [{ id: "old", role: "user", parts: [{ type: "text", text: "Old" }] }];
mountChatPage({
  open: () =>
    openSongWithChats(testProject(crypto.randomUUID(), [], []), { title: "New Chat" }, { title: "Other", messages }),
  view: <Panel />,
  probe: { openWithLeftTurn },
});
