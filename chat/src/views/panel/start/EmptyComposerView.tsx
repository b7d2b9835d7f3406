/*
 * Renders the panel in which a conversation begins: a project menu, then either a message form or
 * a notice that a model is needed, then shortcuts to prompts and recent projects. Typed text and a
 * chosen starter prompt both end in submitPrompt, which waits for ensureProject to yield a project
 * id before it sends. Attaching files and recording wait for the same ensureProject. The prompt
 * text belongs to the parent and arrives through props, while the chat id, chips, projects and
 * focus requests are read from shared stores.
 */
import { getRecordingCommands } from "@corvane/editors/recording";
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { pageLogger } from "@corvane/page/log";
import { projectStore } from "@corvane/page/project/catalog";
import { getAuthenticatedUserId, initializationStore, sessionStore, useAuth } from "@corvane/page/session";
import { useUserSetting } from "@corvane/page/settings";
import { postAgentAnalytics } from "@corvane/page/telemetry";
import { sleep } from "@corvane/page/time";
import { Button, Icon, IconButton } from "@corvane/page/ui";
import { type FormEvent, type RefObject, useEffect, useRef, useState } from "react";
import { chatStore } from "../../../state/chatSlice.ts";
import { composerAttachmentsStore, selectComposerAttachments } from "../../../state/composerAttachmentsSlice.ts";
import { canSendComposerMessage, sendObstacle } from "../../../state/composerDecisions.ts";
import { countOf } from "../../cards/resultData.ts";
import { ComposerAttachMenu } from "../../composer/attachments/ComposerAttachMenu.tsx";
import { ComposerAttachmentChips } from "../../composer/attachments/ComposerAttachmentChips.tsx";
import {
  currentAttachmentTarget,
  useChatAttachmentIntake,
} from "../../composer/attachments/useChatAttachmentIntake.ts";
import { AttachmentDropOverlay, useChatFileDrop } from "../../composer/attachments/useChatFileDrop.tsx";
import { COMPOSER_PLACEHOLDER } from "../../composer/ChatInput.tsx";
import { keysToMessage } from "../../composer/keysToMessage.ts";
import { ModelNotice, useNeedsModel } from "../../composer/ModelNotice.tsx";
import { ModelEffortPicker } from "../../composer/model/ModelEffortPicker.tsx";
import type { ModelControl } from "../../composer/model/useModelControl.ts";
import { isForNextChat } from "../../composer/typeAhead.ts";
import { useSendOnceRead } from "../../composer/useSendOnceRead.ts";
import { useWriteOn } from "../../composer/useWriteOn.ts";
import { noteWriting } from "../../provider/readPointedAt.ts";
import { ProjectSelector } from "./ProjectSelector.tsx";
import { drawStarterPrompts } from "./starterPrompts.ts";
import { type PromptSubmission, submitPrompt } from "./submitPrompt.ts";
import { useEnsureProject } from "./useEnsureProject.ts";
import { useOpenProject } from "./useOpenProject.ts";

interface EmptyComposerViewProps extends PromptSubmission {
  readonly modelControl: ModelControl;
  /** Changes nothing here. */
  readonly intent?: string | null;
}

/** The question that begins a conversation. There may be neither a project nor a chat yet. */
export function EmptyComposerView({ modelControl, ...submission }: EmptyComposerViewProps) {
  // The rest object is kept whole because submitPrompt also needs its send and optimistic
  // callbacks.
  const { prompt, onPromptChange } = submission;
  // An empty id from ensureProject means that there is no project, so callers test the result
  // before going on.
  const { ensureProject, isBootstrapping, bootstrapError } = useEnsureProject();
  const { logout } = useAuth();
  const needsModel = useNeedsModel();
  // In a project, there is music to make, and nobody to talk to.
  const isResting = sessionStore.use.projectId() !== "" && needsModel;
  const chatId = chatStore.use.currentChatId();
  const chips = selectComposerAttachments(composerAttachmentsStore.use.composerAttachmentsByChatId(), chatId);
  const [errorText, setErrorText] = useState<string | null>(null);
  // Null while the notice stands in place of the form, hence the optional call where focus is
  // given.
  const area = useRef<HTMLTextAreaElement>(null);
  useFocusRequests(area, chatId, isBootstrapping);
  useWriteOn(area);
  useProjectList();

  // The target is read only after ensureProject has resolved, so it reflects the state as it is
  // then. Without a project the intake gets null.
  const intake = useChatAttachmentIntake(async () => ((await ensureProject()) ? currentAttachmentTarget() : null));
  // Dropping is off whenever the form is disabled or absent, as no chips could be shown for the
  // files.
  const { isDragging, dropProps } = useChatFileDrop(intake.addFiles, { enabled: !isBootstrapping && !needsModel });
  const canSend = canSendComposerMessage(prompt, chips);
  // Sending and steering both lead to submit. It can be handed over above its body because
  // function declarations are hoisted, and it reads onceRead only once it is called, when that is
  // set.
  const onceRead = useSendOnceRead({ chatId, text: prompt, chips }, { send: submit, steer: submit });

  // The form and the Enter key both arrive here. The default is stopped before any early return,
  // or a refused message would still reload the page or add a line break.
  function submit(event?: FormEvent) {
    event?.preventDefault();
    if (isForNextChat()) return;
    // Asked before canSend, so that a press during reading is handed to defer rather than refused
    // or answered with an error.
    if (onceRead.isReading) return onceRead.defer("send");
    if (!canSend) {
      // Only a wholly empty message gets this text: "  " without chips shows it, while "  " with a
      // chip that can't be sent yet returns quietly. The title of the send button carries that
      // obstacle.
      if (!prompt.trim() && chips.length === 0) setErrorText("Please enter a prompt");
      return;
    }
    setErrorText(null);
    // Not awaited, so the message doesn't wait for it. It carries the trimmed length and not the
    // text: " hi " counts as 2. Starter prompts skip submit and so don't post this event here.
    void postAgentAnalytics({
      eventType: "start_view_manual_prompt_sent",
      externalRef: `manual-prompt-${crypto.randomUUID()}`,
      metadata: { promptLength: prompt.trim().length },
    });
    // The prompt goes in untrimmed, because submitPrompt compares it with the field's text to
    // decide whether to empty the field. A trimmed "hi" would not equal "hi " and the text would
    // stay behind.
    void submitPrompt(prompt, submission, ensureProject);
  }

  // Needs a signed-in user, then a project, then the recording commands, and stops at the first
  // one that is missing.
  async function recordMidi() {
    if (!getAuthenticatedUserId()) {
      await logout().catch((error) => pageLogger.error("[EmptyComposerView] Failed to return to sign-in:", error));
      return;
    }
    // The alert says what went wrong.
    if (!(await ensureProject().catch(() => ""))) return;
    // The page around a project that was made a moment ago may still be on its way.
    for (let tries = 0; !getRecordingCommands() && tries < 50; tries += 1) await sleep(100);
    // The loop above gives up after 50 sleeps of 100 ms, about 5 seconds. If there are still no
    // commands by then, nothing is started.
    getRecordingCommands()?.startRecording("midi");
  }

  return (
    <div
      className={`chat-start scroll ${isResting ? "resting" : ""}`}
      data-testid="studio-empty-chat-drop-zone"
      {...dropProps}
    >
      <div className="chat-start-column">
        {!isResting && <Greeting />}
        {bootstrapError && (
          <p role="alert" className="composer-alert">
            {bootstrapError}
          </p>
        )}
        <ProjectSelector disabled={isBootstrapping} />
        {needsModel ? (
          <>
            <ModelNotice />
            {!isResting && <WaysByHand disabled={isBootstrapping} />}
          </>
        ) : (
          <form className={`composer-box ${errorText ? "error" : ""}`} onSubmit={submit} {...keysToMessage}>
            <ComposerAttachmentChips chatId={chatId} chips={chips} isSendDue={onceRead.isDue} />
            <textarea
              ref={area}
              rows={2}
              aria-label="Message"
              className="composer-text"
              placeholder={COMPOSER_PLACEHOLDER}
              disabled={isBootstrapping}
              value={prompt}
              onChange={({ target }) => {
                // This is still the text from before the change; the new text is in target.value.
                noteWriting(prompt);
                onPromptChange(target.value);
                setErrorText(null);
              }}
              onKeyDown={(event) => {
                // Shift+Enter keeps the textarea's own line break.
                if (event.key === "Enter" && !event.shiftKey) submit(event);
              }}
              onPaste={intake.onPaste}
            />
            <div className="composer-row">
              <ComposerAttachMenu
                disabled={isBootstrapping}
                onAttachFiles={intake.addFiles}
                onRecordMidi={recordMidi}
              />
              <span className="grow" />
              <ModelEffortPicker control={modelControl} />
              <IconButton
                type="submit"
                icon="arrow-up"
                label="Send message"
                title={sendObstacle(chips) ?? "Send message"}
                className="composer-send"
                disabled={isBootstrapping || !canSend}
              />
            </div>
          </form>
        )}
        {errorText && (
          <p role="alert" className="chat-start-error">
            {errorText}
          </p>
        )}
        {!needsModel && (
          <StarterPrompts
            disabled={isBootstrapping}
            onChoose={(text) => void submitPrompt(text, submission, ensureProject)}
          />
        )}
        <RecentProjects />
      </div>
      {isDragging && <AttachmentDropOverlay />}
    </div>
  );
}

/** What the account says of its owner. */
interface UserProfile {
  readonly full_name?: string;
  readonly name?: string;
}

/**
 * A blank full_name falls through to name: "  " and "Ana Maria" give "Ana". With neither field the
 * result is undefined, and with a blank name it is "", so callers should test for truthiness.
 */
export const firstNameOf = ({ full_name, name }: UserProfile = {}): string | undefined =>
  (full_name?.trim() || name?.trim())?.split(/\s+/)[0];

function Greeting() {
  const { authUser } = useAuth();
  const firstName = firstNameOf(authUser?.user_metadata);
  // One project isn't enough for "Welcome back"; it takes two.
  const isKnownUser = projectStore.use.projects().length > 1;
  if (!useUserSetting("show_welcome_header_on_start")) return null;
  return (
    <h2 className="chat-greeting">
      Welcome{isKnownUser ? " back" : " to Corvane"}
      {firstName && `, ${firstName}`}
    </h2>
  );
}

/** What can be done without an agent. */
const WaysByHand = ({ disabled }: { readonly disabled: boolean }) => (
  <div className="start-by-hand">
    Or begin by hand
    <Button disabled={disabled} onClick={() => void dispatchCommand("project.new")}>
      New project
    </Button>
    <Button disabled={disabled} onClick={() => void dispatchCommand("project.import-bundle")}>
      Import project…
    </Button>
  </div>
);

function StarterPrompts({ disabled, onChoose }: { disabled: boolean; onChoose: (text: string) => void }) {
  // Drawn once per mount by the lazy initializer, so the suggestions don't change under the
  // pointer on each render. The texts serve as keys below and must therefore differ from one
  // another.
  const [prompts] = useState(() => drawStarterPrompts());
  if (!useUserSetting("show_prompt_suggestions_on_start")) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in.
    <div role="group" aria-label="Starter prompts" className="starter-prompts">
      {prompts.map((text) => (
        <Button key={text} disabled={disabled} title={text} onClick={() => onChoose(text)}>
          <span className="cut">{text}</span>
        </Button>
      ))}
    </div>
  );
}

const RECENT_PROJECTS = 4;

function RecentProjects() {
  // Takes the first four in the order the store holds them; nothing is sorted here.
  const projects = projectStore.use.projects().slice(0, RECENT_PROJECTS);
  const openProject = useOpenProject();
  // The hook has to stay on the left of the "or". Behind the length check it would be skipped for
  // an empty list, and React needs the same hooks on every render.
  if (!useUserSetting("show_recent_projects_on_start") || projects.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in.
    <div role="group" aria-label="Recent projects" className="recent-projects">
      <h2 className="label">Recent projects</h2>
      {projects.map(({ id, name, trackCount = 0, chatCount = 0 }) => (
        <button key={id} type="button" onClick={() => void openProject({ id, name })}>
          <Icon name="folder" size={14} />
          <span className="cut grow">{name}</span>
          <span className="label num">
            {countOf(trackCount, "track")} · {countOf(chatCount, "chat")}
          </span>
        </button>
      ))}
    </div>
  );
}

/** As soon as the page has begun to open something, it can list the projects. */
function useProjectList(): void {
  const status = initializationStore.use.bootstrapStatus();
  useEffect(() => {
    // Runs again at each change of status, so the list is loaded anew at every step after "idle".
    if (status !== "idle") void projectStore.getState().loadProjects();
  }, [status]);
}

/** Others ask for the focus when they open a chat, or a start without one: that request is the empty text. */
function useFocusRequests(
  area: RefObject<HTMLTextAreaElement | null>,
  chatId: string | null,
  isBootstrapping: boolean,
): void {
  // An id asks for the focus in that chat and "" asks for it where there is no chat, which is why
  // a null chatId is compared as "".
  const requestedId = shellStore.use.composerFocusChatId();
  useEffect(() => {
    const { clearEmptyComposerFocus, consumeComposerFocus } = shellStore.getState();
    // With a chat open, a request for the empty start is out of date and is dropped. Otherwise
    // consumeComposerFocus comes last in the condition, so a request isn't consumed while the
    // field is disabled and couldn't take the focus. It waits until isBootstrapping turns false
    // and the effect runs again. A request for chat "b" is left alone while "a" is open.
    if (chatId && requestedId === "") clearEmptyComposerFocus();
    else if (!isBootstrapping && requestedId === (chatId ?? "") && consumeComposerFocus(chatId)) area.current?.focus();
  }, [area, requestedId, chatId, isBootstrapping]);
}
