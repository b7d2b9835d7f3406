import type {
  MediaActionLifecyclePhase,
  RequestMediaActionInput,
  RequestMediaActionPublicAction,
} from "@corvane/agent-contracts";
import type { CommitStep } from "../../clientTool.ts";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import type { MediaActionOutcome } from "../results/mediaOutcome.ts";

export type MediaRequestPhase = MediaActionLifecyclePhase;
export type MediaRequestGesture = "open_picker" | "start" | "stop_accept" | "discard" | "cancel";

/** What an action works with. */
export interface MediaActionContext {
  readonly requestId: string;
  readonly toolCallId: string;
  readonly projectId: string;
  readonly chatId: string | null;
  readonly runId?: string;
  readonly port: ProjectToolPort;
  readonly commit: CommitStep;
  readonly isCurrent: () => boolean;
  /** For the change that the action makes: the same call never makes it twice. */
  readonly clientOpId: string;
  /** To be called when something has changed that the card shows. */
  readonly notify: () => void;
  /** For what must go on without the user. */
  readonly press: (gesture: MediaRequestGesture) => void;
}

export interface MediaActionFields {
  readonly trackName?: string;
  readonly clipName?: string;
  readonly startBeat?: number;
  readonly noteCount?: number;
  readonly errorMessage?: string;
  readonly committed: boolean;
}

/** Does the work of one request. */
export interface MediaActionHandler {
  getPhase(): MediaRequestPhase;
  getFields(): MediaActionFields;
  /** Answers nothing while the action goes on. */
  handleGesture(gesture: MediaRequestGesture): Promise<MediaActionOutcome | undefined>;
  /** A success when there was nothing left to cancel. */
  cancel(reason: string): Promise<MediaActionOutcome>;
  cleanup(): unknown;
}

export type CreateMediaAction<Input = RequestMediaActionInput> = (
  context: MediaActionContext,
  input: Input,
) => MediaActionHandler;

const NO_GESTURES: readonly MediaRequestGesture[] = Object.freeze([]);

/** What the user can do now. */
export function mediaRequestUserActions(
  action: RequestMediaActionPublicAction,
  phase: MediaRequestPhase,
): readonly MediaRequestGesture[] {
  const records = action === "record_audio" || action === "record_midi";
  if (phase === "awaiting_user") return [records ? "start" : "open_picker", "cancel"];
  if (phase === "active") return records ? ["stop_accept", "discard"] : ["cancel"];
  return NO_GESTURES;
}
