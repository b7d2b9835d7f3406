import { getAgentApiService } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { isRecord } from "@corvane/sound-catalog";
import type { ChatMessage } from "../chatMessage.ts";
import type { SessionCore } from "./sessionCore.ts";

const FIRST_TITLE_POLL_MS = 700;
const TITLE_POLL_INTERVAL_MS = 1500;
const MAX_TITLE_POLLS = 12;

/** Asks for a new chat's title, which the service finds a little after the first reply. */
export class TitlePoll {
  readonly #core: SessionCore;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(core: SessionCore) {
    this.#core = core;
  }

  /** Anew, if it is running. */
  start(chatId: string): void {
    this.stop();
    if (this.#core.projectId && !this.#core.isDestroyed) this.#schedule(chatId, 1, FIRST_TITLE_POLL_MS);
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #schedule(chatId: string, number: number, delay: number): void {
    this.#timer = setTimeout(() => {
      if (number < MAX_TITLE_POLLS) this.#schedule(chatId, number + 1, TITLE_POLL_INTERVAL_MS);
      try {
        this.#core.config.refreshChatList(this.#core.projectId, chatId);
      } catch (error) {
        pageLogger.warn("[AgentChatSession] Failed to refresh chats (title poll):", error);
      }
    }, delay);
  }
}

/**
 * Shows what the service has made of a long conversation, once the turn has ended: its copy lacks what the tools of a
 * running turn have answered, and what the user has written since.
 */
export async function reloadCompactedMessages(core: SessionCore, chatId: string, token: number): Promise<void> {
  if (!core.turn.isCurrent(token)) return;
  core.compaction.beginReload();
  try {
    const { messages } = await getAgentApiService().loadChatMessages(chatId);
    if (!Array.isArray(messages) || !core.turn.isCurrent(token)) return;
    const historical = (messages as ChatMessage[]).map((message) => ({
      ...message,
      metadata: { ...message.metadata, isHistorical: true },
    }));
    core.messages = historical;
    core.config.onMessagesReloaded?.(historical);
    core.notify();
  } catch (error) {
    pageLogger.warn("[AgentChatSession] Failed to reload compacted chat messages:", error);
  }
}

/** Shows in the studio what a tool has done, unless the user looks at another chat. */
export function showSideEffect(core: SessionCore, effect: unknown): void {
  const { config } = core;
  if (!isRecord(effect) || !config.isForeground()) return;
  if (effect.type === "patch_ready") config.onPatchReady?.(effect.patch);
  else if (effect.type === "detail_view") config.onDetailView?.(effect.view);
  else if (effect.type === "piano_roll_focus") config.onPianoRollFocus?.(effect.trackId, effect.reason);
  else if (effect.type === "select_track") config.onSelectTrack?.(effect.trackId);
  else return;
  core.appendEvent("side_effect", effect);
}
