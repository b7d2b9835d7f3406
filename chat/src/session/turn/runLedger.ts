import { pageLogger } from "@corvane/page/log";
import { errorMessage, pickDefined } from "@corvane/sound-catalog";
import type { ChatMessage } from "../chatMessage.ts";
import type { ChatRunHandle, RunOutcome } from "./agentChatSessionConfig.ts";
import type { SessionCore } from "./sessionCore.ts";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

/** The runs of one session, and their ends in the ledger: one after the other, each only once. */
export class RunLedger {
  readonly #core: SessionCore;
  readonly #onEnding: () => void;
  readonly #byToken = new Map<number, ChatRunHandle>();
  readonly #byUserMessage = new Map<string, ChatRunHandle>();
  readonly #links = new WeakMap<ChatRunHandle, Promise<void>>();
  #writes: Promise<void> = Promise.resolve();

  /** `onEnding` gives up what the session still has in hand for the current run. */
  constructor(core: SessionCore, onEnding: () => void) {
    this.#core = core;
    this.#onEnding = onEnding;
  }

  begin(run: ChatRunHandle): void {
    this.#core.turn.goOnWith(run);
    this.#byToken.set(run.token, run);
    this.#byUserMessage.set(run.userMessageId, run);
  }

  /** What the user writes while the agent is at work belongs to the same run. */
  addUserMessage(messageId: string): void {
    if (this.#core.turn.run) this.#byUserMessage.set(messageId, this.#core.turn.run);
  }

  runForToken = (token: number): ChatRunHandle | null => this.#byToken.get(token) ?? null;

  /** The run that a reply belongs to. */
  runForReply({ id }: ChatMessage, messages: readonly ChatMessage[]): ChatRunHandle | null {
    const index = messages.findIndex((message) => message.id === id);
    const asked = messages.slice(0, Math.max(0, index)).findLast(({ role }) => role === "user");
    return asked ? (this.#byUserMessage.get(asked.id) ?? null) : this.#core.turn.run;
  }

  /** All who ask wait for the one write: the second tool call of a reply must not overtake the first. */
  linkAssistantMessage(run: ChatRunHandle, messageId: string): Promise<void> {
    const known = this.#links.get(run);
    if (known) return known;
    // Of an earlier page's run, the ledger knows its first reply already.
    run.assistantMessageId ??= messageId;
    const link = Promise.resolve(
      this.#core.config.runRecorder?.linkAssistantMessage(run.runId, run.assistantMessageId),
    );
    this.#links.set(run, link);
    return link;
  }

  /** A run that was refused before it began takes nothing from the one at work. */
  async finish(outcome: Exclude<RunOutcome, "canceled">, run: ChatRunHandle | null): Promise<void> {
    const isCurrent = !run || run === this.#core.turn.run;
    if (isCurrent) this.#onEnding();
    this.#core.publish();
    if (!run || run.terminalRequested) return;
    if (outcome === "failed" && isCurrent) this.settleOpenTasks();
    const { runRecorder } = this.#core.config;
    if (!runRecorder) return;
    run.terminalRequested = outcome;
    if (outcome === "failed") runRecorder.cancelConfirmations(run.runId);
    await this.#write(run, outcome, this.#core.workingGeneration);
    this.#core.publish();
  }

  /** Nothing waits for the ledger: what the run asks of the user would hold up the project until an earlier run has ended. */
  cancel(run: ChatRunHandle | null): void {
    if (!run || run.terminalRequested) return;
    run.terminalRequested = "canceled";
    this.#core.config.runRecorder?.cancelConfirmations(run.runId);
    this.settleOpenTasks();
    void this.#write(run, "canceled");
  }

  settleOpenTasks(): void {
    const { chatId, projectId, config } = this.#core;
    void Promise.try(() => config.settleOpenTasks?.({ chatId, projectId })).catch((error) =>
      pageLogger.error("[AgentChatSession] failed to settle open tasks", { message: errorMessage(error) }),
    );
  }

  #write(run: ChatRunHandle, outcome: RunOutcome, generation?: SessionCore["workingGeneration"]): Promise<void> {
    const { runId } = run;
    this.#writes = this.#writes.then(async () => {
      const { runRecorder, onRunLedgerTerminal } = this.#core.config;
      if (!runRecorder) return;
      const { assistantMessageId } = run;
      const endingWorkingGeneration = generation ?? this.#core.workingGeneration;
      const end = pickDefined({ assistantMessageId, endingWorkingGeneration });
      const write = async () => {
        if (outcome === "completed") await runRecorder.completeRun({ runId, ...end });
        else if (outcome === "failed") await runRecorder.failRun(runId, end);
        else await runRecorder.cancelRun(runId, end);
        onRunLedgerTerminal(this.#core.projectId);
      };
      try {
        await write();
      } catch (error) {
        pageLogger.error(`[AgentChatSession] failed to persist ${outcome} run`, { message: errorMessage(error) });
        void writeLater(write);
      }
    });
    return this.#writes;
  }
}

/** The disk may have been full. Unwritten, the run would count as broken off by the end of the studio. */
async function writeLater(write: () => Promise<void>): Promise<void> {
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    await new Promise((resolve) => setTimeout(resolve, pauseMs));
    try {
      return await write();
    } catch (error) {
      pageLogger.debug("[AgentChatSession] A run's end is still unwritten:", error);
    }
  }
}
