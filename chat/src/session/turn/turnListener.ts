/*
 * Turns attached sounds into audio entries for a model that accepts audio input, and holds them
 * under the token of the turn they were prepared for. Callers await prepare before sending, and
 * each request body then reads entries. Because the result is tied to a token, a later turn
 * doesn't see it even if forget isn't called.
 */
import { base64DecodedByteLength, type ChatTurnAudioEntry, modelAcceptsAudioInput } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { prepareAttachmentListening } from "../../state/chatAttachmentsClient.ts";
import {
  audioAttachmentSources,
  EMPTY_TURN_LISTENING,
  prepareTurnAudioListening,
  type TurnListening,
} from "../turnAudio.ts";
import type { SessionCore } from "./sessionCore.ts";

/** Lets a model that can listen hear the sounds that the user has attached, in every request of the turn. */
export class TurnListener {
  readonly #core: SessionCore;
  /** The turn whose sounds are being prepared. */
  #preparing: number | null = null;
  #heard: { readonly token: number; readonly listening: TurnListening } | null = null;

  constructor(core: SessionCore) {
    this.#core = core;
  }

  get isPreparing(): boolean {
    return this.#preparing === this.#core.turn.token;
  }

  get entries(): readonly ChatTurnAudioEntry[] {
    const { token, isStopped } = this.#core.turn;
    return this.#heard?.token === token && !isStopped ? this.#heard.listening.entries : [];
  }

  forget(): void {
    this.#heard = null;
  }

  async prepare(
    token: number,
    chatId: string,
    attachments: readonly unknown[],
    resolvedModel: string | undefined,
  ): Promise<void> {
    const core = this.#core;
    const sources = audioAttachmentSources(attachments);
    if (!resolvedModel || !modelAcceptsAudioInput(resolvedModel) || sources.length === 0) return;
    // A message added in mid-turn builds on what this turn has already prepared; a new token
    // starts from the empty listening.
    const start = this.#heard?.token === token ? this.#heard.listening : EMPTY_TURN_LISTENING;
    const { projectId, config } = core;
    const prepare = config.prepareListening ?? prepareAttachmentListening;
    this.#preparing = token;
    core.publish();
    // A stop ends the wait but doesn't cancel the preparation itself, whose late result is then
    // ignored.
    const result = await Promise.race([
      prepareTurnAudioListening(start, sources, { projectId, chatId, prepare }),
      core.turn.untilStopped(token),
    ]).finally(() => {
      // A newer turn may have put its own token here meanwhile, and its mark must stay.
      if (this.#preparing === token) this.#preparing = null;
      core.publish();
    });
    if (!result) return;
    for (const failure of result.failures) {
      pageLogger.warn("[AgentChatSession] Attachment audio not prepared for listening", failure);
    }
    // Without this check, a slow preparation could overwrite what a newer turn has heard.
    if (!core.turn.isCurrent(token)) return;
    this.#heard = { token, listening: result.listening };
    const entries = result.listening.entries.map(({ attachmentId, sentSeconds, data }) => ({
      attachmentId,
      sentSeconds,
      bytes: base64DecodedByteLength(data),
    }));
    pageLogger.info("[AgentChatSession] Turn audio prepared", entries);
  }
}
