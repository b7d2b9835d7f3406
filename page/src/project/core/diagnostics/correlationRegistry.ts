/*
 * Keeps two maps in step: from a tool call to its context and client operation ids, and from a
 * client operation id back to its call. A call has to be set before operations can be bound to it;
 * binding to an unknown one does nothing. A lookup by operation goes through the call to its
 * context. An operation belongs to one call at a time, and when a call is dropped for lack of
 * room, its bindings go with it.
 */
import type { DiagnosticContext } from "@corvane/diagnostics";

export const CORRELATION_REGISTRY_CAPACITY = 256;

/** In the course of what the agent changed something. */
export type CorrelationContext = Pick<DiagnosticContext, "traceId" | "requestId" | "runId" | "projectId" | "chatId">;

interface ToolRecord {
  readonly context: CorrelationContext;
  /**
   * The way back from a call to its bindings, so that dropping the call needs no search through
   * all of them.
   */
  readonly clientOpIds: Set<string>;
}

/** Knows for a change, by its client operation id, which of the agent's tool calls made it. The oldest are forgotten. */
export class CorrelationRegistry {
  readonly #capacity: number;
  /** By tool call id, the newest last. */
  readonly #records = new Map<string, ToolRecord>();
  readonly #toolCallIds = new Map<string, string>();

  constructor(capacity = CORRELATION_REGISTRY_CAPACITY) {
    if (!Number.isInteger(capacity) || capacity < 1) {
      throw new Error("Correlation registry capacity must be a positive integer");
    }
    this.#capacity = capacity;
  }

  get size(): number {
    return this.#records.size;
  }

  setToolContext(toolCallId: string, context: CorrelationContext): void {
    const { clientOpIds = new Set<string>() } = this.#records.get(toolCallId) ?? {};
    // A map keeps the old place of a key that is set again, so the call is deleted first to become
    // the newest. The operations bound to it so far are kept.
    this.#records.delete(toolCallId);
    this.#records.set(toolCallId, { context: { ...context }, clientOpIds });
    for (const [oldest, record] of this.#records) {
      if (this.#records.size <= this.#capacity) break;
      this.#records.delete(oldest);
      for (const clientOpId of record.clientOpIds) this.#toolCallIds.delete(clientOpId);
    }
  }

  bindClientOperation(toolCallId: string, clientOpId: string): void {
    const record = this.#records.get(toolCallId);
    if (!record) return;
    const earlier = this.#toolCallIds.get(clientOpId);
    // Otherwise dropping the earlier call would also delete the binding that now belongs to this
    // one.
    if (earlier !== undefined) this.#records.get(earlier)?.clientOpIds.delete(clientOpId);
    record.clientOpIds.add(clientOpId);
    this.#toolCallIds.set(clientOpId, toolCallId);
  }

  getByToolCallId(toolCallId: string): CorrelationContext | undefined {
    const record = this.#records.get(toolCallId);
    // A copy, so that a caller can't change the context that is kept.
    return record && { ...record.context };
  }

  getByClientOpId(clientOpId: string): CorrelationContext | undefined {
    const toolCallId = this.#toolCallIds.get(clientOpId);
    return toolCallId === undefined ? undefined : this.getByToolCallId(toolCallId);
  }

  getLatest(): CorrelationContext | undefined {
    const newest = [...this.#records.keys()].at(-1);
    return newest === undefined ? undefined : this.getByToolCallId(newest);
  }

  clear(): void {
    this.#records.clear();
    this.#toolCallIds.clear();
  }
}

/** The page's one. */
export const correlationRegistry = new CorrelationRegistry();
