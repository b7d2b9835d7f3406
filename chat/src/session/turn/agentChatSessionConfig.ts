import type { ReplaceTaskList } from "../../tools/coordination/taskListWriter.ts";
import type { ProjectToolPort } from "../../tools/ports/projectToolPort.ts";
import type { ContinuationOptions } from "../../tools/questions/agentQuestionCoordinator.ts";
import type { AgentRunRecorder } from "../../tools/runs/agentRunRecorder.ts";
import type { ChatMessage, ChatMessagePart, PointedAt } from "../chatMessage.ts";
import type { ModelRequest } from "../modelRequest.ts";
import type { MutationQueue } from "../mutationQueue.ts";
import type { PrepareListening } from "../turnAudio.ts";

/** Who stores a chat's messages: this device, or the hosted service. */
export type ChatPersistenceMode = "client" | "server";

interface ChatOfProject {
  readonly chatId: string;
  readonly projectId: string;
}

/** What a chat's session works with. All of it may be replaced while it runs. */
export interface AgentChatSessionConfig extends ChatOfProject {
  readonly apiBaseUrl: string;
  /** "server" unless it is given. */
  readonly persistenceMode?: ChatPersistenceMode;
  readonly initialMessages?: readonly ChatMessage[];
  readonly statePort: ProjectToolPort;
  readonly mutationQueue: MutationQueue;
  /** Without it the agent's runs aren't written down. */
  readonly runRecorder?: AgentRunRecorder;

  /** Whether the user looks at this chat. */
  isForeground(): boolean;
  /** False while an earlier message of the chat is being edited. */
  canStartAsk?(): boolean;
  canStartStream(): boolean;
  reserveStream?(): boolean;
  releaseStream?(): void;
  onProviderStreamChange(chatId: string, isActive: boolean): void;
  onGeneratingChange(chatId: string, isGenerating: boolean): void;
  onRunLedgerTerminal(projectId: string): void;
  ensureRunsReconciled?(): Promise<void>;

  onPatchReady?(patch: unknown): void;
  onDetailView?(view: unknown): void;
  onPianoRollFocus?(trackId: unknown, reason: unknown): void;
  onSelectTrack?(trackId: unknown): void;
  onMessagesReloaded?(messages: readonly ChatMessage[]): void;
  /** The service has got these, and keeps them where the chat is its own. */
  onMessagesReceived?(messages: readonly ChatMessage[]): void;
  onPersistMessages?(chatId: string, messages: readonly ChatMessage[]): Promise<void>;
  readonly replaceTaskList?: ReplaceTaskList;
  /** Marks the tasks in progress as paused. */
  settleOpenTasks?(chat: ChatOfProject): Promise<void>;
  getAskQuestionContinuationOptions?(chat: ChatOfProject): Promise<ContinuationOptions | null>;
  readonly prepareListening?: PrepareListening;

  getAuthToken(): Promise<string | null | undefined>;
  refreshSession(): Promise<unknown>;
  /** In seconds since 1970. */
  getSessionExpiresAt(): number | null | undefined;
  getModelRequest(): ModelRequest;
  loadChats(projectId: string): Promise<unknown>;
  refreshChatList(projectId: string, chatId: string): void;
  onRecordUserMessage?(message: UserMessageActivity): Promise<unknown>;
}

interface UserMessageActivity extends ChatOfProject {
  readonly messageId: string;
  readonly snippet: string;
  readonly at: number;
}

/** What the user asks of the agent. */
export interface AskRequest {
  readonly prompt: string;
  readonly attachments?: readonly ChatMessagePart[];
  readonly pointedAt?: readonly PointedAt[];
  readonly chatId?: string;
  readonly messageId?: string;
  readonly clientContext?: unknown;
  readonly modelRequest?: ModelRequest;
  readonly persistenceMode?: ChatPersistenceMode;
  /** The run that the edit of an earlier message has created already. */
  readonly preparedRun?: PreparedRun;
}

export interface PreparedRun {
  readonly runId: string;
  readonly userMessageId: string;
}

/** One turn of the agent, as the ledger of runs has it. */
export interface ChatRunHandle extends PreparedRun {
  /** Of the request that began it. */
  token: number;
  assistantMessageId?: string;
  /** Its end has been asked for: it has only one. */
  terminalRequested?: RunOutcome;
}

export type RunOutcome = "completed" | "failed" | "canceled";

export interface ChatRunEvent {
  readonly runId: string;
  readonly chatId: string;
  readonly projectId: string;
  readonly type: "turn_started" | "turn_finished" | "tool_call" | "tool_result" | "side_effect" | "aborted";
  readonly at: string;
  readonly toolName?: string;
  readonly toolCallId?: string;
  readonly payload?: unknown;
}
