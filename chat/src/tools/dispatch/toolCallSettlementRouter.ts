/*
 * Keeps one entry per tool call id, which carries the call from its claim to the writing of its
 * result. A claim or a lock makes the entry and fixes its origin; settling stores the first output
 * and tries to write it; a failed write leaves the output there for a retry. The write goes
 * through addToolOutput for a call in the last message and replaces the message itself for an
 * earlier one. Settled entries stay, and turn down further claims and outputs, until they are
 * pruned.
 */
import { pageLogger } from "@corvane/page/log";
import { errorMessage } from "@corvane/sound-catalog";
import { type ChatMessage, isChatToolPart } from "../../session/chatMessage.ts";
import { settledToolPart } from "../../session/turn/toolContinuation.ts";
import type { ToolCall } from "../toolCalls.ts";
import { locateToolPart, relocateToolPart, type ToolPartLocation } from "./toolPartLocation.ts";

/** The request that a tool call came with. */
export interface ToolCallOrigin {
  readonly runId: string | null;
  readonly traceId: string | null;
  readonly requestId: string | null;
  /** The session's number for the request. */
  readonly token: number;
  readonly chatId: string | null;
  /** The call was stopped before it could run. */
  readonly forceCancel: boolean;
}

/**
 * Frozen because it is shared; entries copy its fields, so a lock on an entry doesn't touch it.
 */
export const DEFAULT_TOOL_CALL_ORIGIN: ToolCallOrigin = Object.freeze({
  runId: null,
  traceId: null,
  requestId: null,
  token: 0,
  chatId: null,
  forceCancel: false,
});

/** What is known of one call, until it is settled and pruned. */
export interface ToolCallSettlementEntry extends ToolCallOrigin {
  forceCancel: boolean;
  claimed: boolean;
  settled: boolean;
  /**
   * The write under way, if any. It resolves to false on failure instead of rejecting, so others
   * can simply wait for it.
   */
  settlementAttempt: Promise<boolean> | null;
  /**
   * Survives a failed write, and is cleared once the call is settled.
   */
  pendingSettlement: { readonly call: SettledCall; readonly output: unknown } | null;
  /**
   * Where the call stood when the entry was made; null if no message had it yet, and then the
   * write searches the whole conversation.
   */
  readonly location: ToolPartLocation | null;
}

export type SettledCall = Pick<ToolCall, "toolCallId" | "toolName">;

interface SettlementTarget {
  getMessages(): readonly ChatMessage[];
  /** Of the chat kit; for a call in the last message. */
  addToolOutput(result: {
    readonly tool: string;
    readonly toolCallId: string;
    readonly output: unknown;
  }): void | PromiseLike<void>;
  replaceMessage(index: number, message: ChatMessage): void;
}

/** Sees to it that each tool call runs once, and that its result reaches the conversation once. */
export class ToolCallSettlementRouter {
  readonly #target: SettlementTarget;
  readonly #entries = new Map<string, ToolCallSettlementEntry>();

  constructor(target: SettlementTarget) {
    this.#target = target;
  }

  /**
   * The check and the mark happen without an await between them, so two callers can't both win.
   * The origin returned is the live entry: a later lock shows in its forceCancel.
   */
  claimToolCall(
    toolCallId: string,
    origin: ToolCallOrigin,
  ): { readonly claimed: boolean; readonly origin: ToolCallSettlementEntry } {
    const entry = this.#entryOf(toolCallId, origin);
    if (entry.claimed || entry.settled) return { claimed: false, origin: entry };
    entry.claimed = true;
    return { claimed: true, origin: entry };
  }

  /** Also for calls that haven't arrived yet: when they do, they only answer that they were canceled. */
  lockPendingToolCallOriginsForCancel(origin: ToolCallOrigin): void {
    for (const { role, parts } of this.#target.getMessages()) {
      if (role !== "assistant") continue;
      for (const part of parts) {
        if (!isChatToolPart(part)) continue;
        if (part.state === "input-available" || part.state === "input-streaming") {
          lock(this.#entryOf(part.toolCallId, origin));
        }
      }
    }
    // Reaches calls that were claimed for the same request but aren't pending in a message.
    for (const entry of this.#entries.values()) if (entry.token === origin.token) lock(entry);
  }

  /** True when the output is in the conversation. The first output of a call counts. */
  async settleToolOutputOnce(call: SettledCall, output: unknown): Promise<boolean> {
    const entry = this.#entryOf(call.toolCallId, DEFAULT_TOOL_CALL_ORIGIN);
    if (entry.settled) return false;
    // Keeps an output that is already waiting. If "a" failed to be written and "b" comes next, "a"
    // is what gets written.
    entry.pendingSettlement ??= { call, output };
    return this.#attempt(entry);
  }

  async retryFailedSettlement(toolCallId: string): Promise<boolean> {
    const entry = this.#entries.get(toolCallId);
    const isOpen = () => entry !== undefined && !entry.settled && entry.pendingSettlement !== null;
    if (!entry || !isOpen()) return false;
    await entry.settlementAttempt;
    // Asked again after the wait, since the attempt that was under way may have settled the call.
    return isOpen() && this.#attempt(entry);
  }

  hasToolCallTarget = (toolCallId: string): boolean => locateToolPart(this.#target.getMessages(), toolCallId) !== null;

  pruneSettledOrigins(): number {
    // An entry whose attempt is still being wound up waits for the next round. Once an id is
    // removed, a new claim of it would be granted as for an unknown call.
    const settled = [...this.#entries].filter(([, entry]) => entry.settled && !entry.settlementAttempt);
    for (const [toolCallId] of settled) this.#entries.delete(toolCallId);
    return settled.length;
  }

  #entryOf(toolCallId: string, origin: ToolCallOrigin): ToolCallSettlementEntry {
    const known = this.#entries.get(toolCallId);
    // The first origin stays, whoever asks later and with what.
    if (known) return known;
    const entry: ToolCallSettlementEntry = {
      ...origin,
      claimed: false,
      settled: false,
      settlementAttempt: null,
      pendingSettlement: null,
      location: locateToolPart(this.#target.getMessages(), toolCallId),
    };
    this.#entries.set(toolCallId, entry);
    return entry;
  }

  async #attempt(entry: ToolCallSettlementEntry): Promise<boolean> {
    // Joins the write under way instead of starting a second one. The answer is false because this
    // caller wrote nothing.
    if (entry.settlementAttempt) {
      await entry.settlementAttempt;
      return false;
    }
    const { pendingSettlement } = entry;
    if (!pendingSettlement) return false;
    const { call, output } = pendingSettlement;
    const attempt = this.#write(entry, call, output).then(
      () => {
        entry.settled = true;
        entry.pendingSettlement = null;
        return true;
      },
      (error) => {
        const { toolName } = call;
        const message = errorMessage(error);
        pageLogger.error("[ToolCallSettlementRouter] failed to queue tool result", { toolName, message });
        return false;
      },
    );
    entry.settlementAttempt = attempt;
    const isWritten = await attempt;
    if (entry.settlementAttempt === attempt) entry.settlementAttempt = null;
    return isWritten;
  }

  async #write({ location }: ToolCallSettlementEntry, call: SettledCall, output: unknown): Promise<void> {
    const { toolCallId, toolName } = call;
    // Read once, with no await before the message is replaced, so the index found still fits the
    // list.
    const messages = this.#target.getMessages();
    const place = location ? relocateToolPart(messages, toolCallId, location) : locateToolPart(messages, toolCallId);
    // With no part left, or one that has its output, there is nothing to write. This ends without
    // an error, so the call counts as settled and isn't retried.
    if (!place || place.part.state === "output-available") return;
    const { messageIndex, partIndex, part } = place;
    if (messageIndex === messages.length - 1) {
      await this.#target.addToolOutput({ tool: toolName, toolCallId, output });
      return;
    }
    const message = messages[messageIndex]!;
    const settled = settledToolPart(part, output) as ChatMessage["parts"][number];
    // Builds a new message and a new parts array, and leaves the old ones unchanged for whoever
    // still holds them.
    this.#target.replaceMessage(messageIndex, { ...message, parts: message.parts.with(partIndex, settled) });
  }
}

function lock(entry: ToolCallSettlementEntry): void {
  // A settled call has its result, so canceling it would mean nothing.
  if (!entry.settled) entry.forceCancel = true;
}
