/*
 * Runs the `ai` package's chat on a plain state object in place of a view's store. The chat writes
 * messages, status and error through the setters, and each setter tells the listeners of its own
 * kind. Changes to the list go through the `messages` setter, which replaces the array, so a list
 * read earlier stays as it was.
 */
import { AbstractChat, type ChatInit, type ChatState, type ChatStatus } from "ai";
import type { ChatMessage } from "./chatMessage.ts";

type Listener = () => void;

/** The chat's messages and status without a view: whoever wants to follow them subscribes. */
export class HeadlessChatState implements ChatState<ChatMessage> {
  #messages: ChatMessage[];
  #status: ChatStatus = "ready";
  #error: Error | undefined;
  readonly #listeners = { messages: new Set<Listener>(), status: new Set<Listener>(), error: new Set<Listener>() };

  constructor(messages: readonly ChatMessage[] = []) {
    this.#messages = [...messages];
  }

  /**
   * Hands out the array itself. Whoever changed it in place would bypass the listeners.
   */
  get messages(): ChatMessage[] {
    return this.#messages;
  }
  set messages(messages: readonly ChatMessage[]) {
    this.#messages = [...messages];
    // Told on every write, even of equal messages, whereas status and error are silent when the
    // value is the same.
    this.#notify("messages");
  }

  get status(): ChatStatus {
    return this.#status;
  }
  set status(status: ChatStatus) {
    if (status === this.#status) return;
    this.#status = status;
    this.#notify("status");
  }

  get error(): Error | undefined {
    return this.#error;
  }
  set error(error: Error | undefined) {
    if (error === this.#error) return;
    this.#error = error;
    this.#notify("error");
  }

  pushMessage = (message: ChatMessage): void => {
    this.messages = [...this.#messages, message];
  };

  popMessage = (): void => {
    this.messages = this.#messages.slice(0, -1);
  };

  /** The kit goes on writing into the message that it hands over, so the list gets a copy. */
  replaceMessage = (index: number, message: ChatMessage): void => {
    this.messages = this.#messages.with(index, this.snapshot(message));
  };

  snapshot = <Value>(value: Value): Value => structuredClone(value);

  /**
   * An arrow function keeps its `this`, so it can be handed over as a bare callback.
   */
  subscribeMessages = (listener: Listener) => this.#subscribe("messages", listener);
  subscribeStatus = (listener: Listener) => this.#subscribe("status", listener);
  subscribeError = (listener: Listener) => this.#subscribe("error", listener);

  #subscribe(kind: "messages" | "status" | "error", listener: Listener): () => void {
    this.#listeners[kind].add(listener);
    return () => void this.#listeners[kind].delete(listener);
  }

  #notify(kind: "messages" | "status" | "error"): void {
    // Goes through a copy, because a listener may subscribe or unsubscribe while it runs; one
    // added meanwhile waits for the next change.
    for (const listener of [...this.#listeners[kind]]) listener();
  }
}

export class HeadlessAgentChat extends AbstractChat<ChatMessage> {
  readonly headlessState: HeadlessChatState;

  constructor({ messages, ...init }: ChatInit<ChatMessage>) {
    // Held in a local first, because `this` can't be used before `super` has returned.
    const state = new HeadlessChatState(messages);
    super({ ...init, state });
    this.headlessState = state;
  }
}
