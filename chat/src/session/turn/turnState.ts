import type { ChatRunHandle } from "./agentChatSessionConfig.ts";

type TurnPhase =
  /** The session has had no turn yet. */
  | { readonly name: "none" }
  /** Its run is being written down: the user's message doesn't stand in the conversation yet. */
  | { readonly name: "starting" }
  /** Also when it has come to its end, which the run tells. */
  | { readonly name: "running"; readonly run: ChatRunHandle }
  /** The service has refused a request: the turn doesn't go on by itself. */
  | { readonly name: "refused"; readonly run: ChatRunHandle }
  /** By the user, or because its run couldn't be written down. */
  | { readonly name: "stopped"; readonly run: ChatRunHandle | null };

/** The latest turn of a chat: how far it has come, and what its requests are sent with. */
export class TurnState {
  clientContext: unknown;
  traceId: string | null = null;
  requestId: string | null = null;
  #phase: TurnPhase = { name: "none" };
  #token = 0;
  #runId: string | null = null;
  /** Null when the turn was stopped. */
  #chatId: string | null;
  #runningToolCalls = 0;
  #stopSignal = Promise.withResolvers<void>();

  constructor(chatId: string) {
    this.#chatId = chatId;
  }

  /** Raised by each turn and each stop. Work that began under an earlier one drops its result. */
  get token(): number {
    return this.#token;
  }
  get runId(): string | null {
    return this.#runId;
  }
  get chatId(): string | null {
    return this.#chatId;
  }
  get run(): ChatRunHandle | null {
    return "run" in this.#phase ? this.#phase.run : null;
  }
  get runningToolCalls(): number {
    return this.#runningToolCalls;
  }
  get isRefused(): boolean {
    return this.#phase.name === "refused";
  }
  get isStopped(): boolean {
    return this.#phase.name === "stopped";
  }
  /** Whether the turn has neither ended nor been stopped. */
  get isLive(): boolean {
    return !this.isStopped && this.run !== null && !this.run.terminalRequested;
  }

  isCurrent = (token: number): boolean => !this.isStopped && this.#token === token;

  /** Ends when the turn is stopped; at once when it isn't the current one. */
  untilStopped = (token: number): Promise<void> =>
    this.isCurrent(token) ? this.#stopSignal.promise : Promise.resolve();

  begin(runId: string, chatId: string): number {
    this.#token += 1;
    this.#phase = { name: "starting" };
    this.#runId = runId;
    this.#chatId = chatId;
    this.traceId = crypto.randomUUID();
    this.requestId = null;
    this.#stopSignal = Promise.withResolvers();
    return this.#token;
  }

  goOnWith(run: ChatRunHandle): void {
    this.#phase = { name: "running", run };
  }

  refuse(): void {
    if (this.#phase.name === "running") this.#phase = { name: "refused", run: this.#phase.run };
  }

  /** Its run couldn't be written down. */
  abandon(token: number): void {
    if (this.#token === token) this.#phase = { name: "stopped", run: this.run };
  }

  stop(): void {
    this.#token += 1;
    this.#phase = { name: "stopped", run: this.run };
    this.#chatId = null;
    this.#runningToolCalls = 0;
    this.#stopSignal.resolve();
  }

  beginToolCall(): void {
    this.#runningToolCalls += 1;
  }
  endToolCall(): void {
    this.#runningToolCalls = Math.max(0, this.#runningToolCalls - 1);
  }
}
