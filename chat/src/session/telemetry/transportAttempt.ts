import type { DiagnosticEventInput } from "@corvane/diagnostics";

type TransportRequestKind = "user_turn" | "continuation";
type TransportPhase = "connect" | "headers" | "body" | "apply";
export type TransportCancellationReason = "user_stop" | "dispose" | "superseded" | "auth_recovery";

/** One request to the chat's address, from its preparation to its end. It counts in place. */
export interface TransportAttempt {
  readonly token: number;
  /** How many requests there were for the same last message. */
  readonly attempt: number;
  readonly invocationId?: string;
  readonly requestKind: TransportRequestKind;
  readonly startedAt: number;
  headersReceived: boolean;
  firstByteReceived: boolean;
  firstPartEmitted: boolean;
  firstToolInputEmitted: boolean;
  terminalEmitted: boolean;
  bytes: number;
  receivedChunks: number;
  appliedParts: number;
  /** "unknown" when nobody can say what became of the reply in the chat. */
  applicationState: "known" | "unknown";
  statusCode?: number;
  traceId?: string;
  requestId?: string;
  abortReason?: TransportCancellationReason;
  unsubscribeMessages?: () => void;
}

export const newTransportAttempt = (
  identity: Pick<TransportAttempt, "token" | "attempt" | "invocationId" | "requestKind">,
): TransportAttempt => ({
  ...identity,
  startedAt: Date.now(),
  headersReceived: false,
  firstByteReceived: false,
  firstPartEmitted: false,
  firstToolInputEmitted: false,
  terminalEmitted: false,
  bytes: 0,
  receivedChunks: 0,
  appliedParts: 0,
  applicationState: "known",
});

/** How far the reply had come. */
export function transportAttemptPhase(attempt: TransportAttempt): TransportPhase {
  if (attempt.firstByteReceived) return attempt.appliedParts > 0 ? "apply" : "body";
  return attempt.headersReceived ? "headers" : "connect";
}

export type TransportEventName = Extract<DiagnosticEventInput["event"], `agent.transport.${string}`>;
