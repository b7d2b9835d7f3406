import type { ChatAttachmentData, ToolCallVariant, ToolName } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { ReplaceTaskList } from "./coordination/taskListWriter.ts";
import type { ProjectToolPort } from "./ports/projectToolPort.ts";

/** What a tool's body works with. */
export interface ToolRunContext {
  readonly callId: string;
  /** The call's id, unless it is empty; so is the next one. */
  readonly stepId?: string;
  /** For the change that the body makes: a repeated call then finds the first one's receipt. */
  readonly clientOpId?: string;
  readonly runId?: string;
  readonly answerId: string;
  readonly chatId: string | null;
  readonly projectId: string;
  readonly port: ProjectToolPort;
  /** What the turn was sent with. */
  readonly clientContext?: unknown;
  readonly replaceTaskList?: ReplaceTaskList;
  readonly chatAttachment: (attachmentId: string) => ChatAttachmentData | null;
  readonly onSideEffect: (effect: unknown) => void;
  /** False once the user has stopped the agent, or has written something new. */
  readonly isCurrent: () => boolean;
  readonly commit: CommitStep;
}

/** Runs a step that changes the project, in turn with all the others. */
export type CommitStep = <Result>(step: () => Result | Promise<Result>) => Promise<Result>;

/** The tool call that a result answers. */
export interface ToolCallDescriptor {
  readonly toolCallId: string;
  readonly stepId?: string;
  readonly runId?: string;
  readonly input: unknown;
}

export interface RecordedToolStep {
  readonly stepId: string;
  readonly toolName: string;
  readonly mutationAction?: string;
}

/** How what became of a call is told to the model. */
export interface ToolResults<Outcome = unknown> {
  readonly canceled: (call: ToolCallDescriptor, variant?: ToolCallVariant) => unknown;
  readonly failed: (error: unknown, call: ToolCallDescriptor, variant?: ToolCallVariant) => unknown;
  /** What an error counts as when nobody waits for the call any more. A tool that edits tells it: the user will ask. */
  readonly staleFailure: "failed" | "canceled";
  /** Without it, the body's outcome is the result. */
  readonly fromRun?: (outcome: Outcome, call: ToolCallDescriptor, variant: ToolCallVariant) => unknown;
  /** For a change that landed while its result was lost. */
  readonly fromReceipt?: (receipt: ProjectMutationReceipt, step: RecordedToolStep) => unknown;
}

export type ToolBody<Outcome = unknown> = (input: unknown, context: ToolRunContext) => Outcome | Promise<Outcome>;

export interface ClientToolEntry<Outcome = unknown> {
  readonly tool: ToolName;
  /** One body, or one for each variant of the input. */
  readonly run: ToolBody<Outcome> | Readonly<Record<string, ToolBody<Outcome>>>;
  readonly results: ToolResults<Outcome>;
  /** The outcome is a question: the user's answers will be the result. */
  readonly awaits?: "answers";
  /** Names in the ledger what the call does. */
  readonly recordAction?: (variant: ToolCallVariant, input: unknown) => string | undefined;
}

/** Keeps a body and its results to the same outcome, while the registry holds tools of all kinds. */
export const defineClientTool = <Outcome>(entry: ClientToolEntry<Outcome>): ClientToolEntry =>
  entry as unknown as ClientToolEntry;
