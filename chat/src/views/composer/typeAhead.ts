import { AWAITS_TYPING, registerKeyHandler } from "@corvane/page/keyboard";
import { setCurrentComposerDraft } from "./useComposerDraft.ts";

interface EarlyTyping {
  isOver(): boolean;
  hasBegun(): boolean;
  /** Puts it into the message of the chat that is open by now. */
  end(): void;
}

/**
 * For who has asked for a new chat: what they type before it is there is kept for its message. The letters would be
 * shortcuts, and an "r" would record.
 */
export function keepEarlyTyping(): EarlyTyping {
  let text = "";
  const { body } = document;
  body.setAttribute(AWAITS_TYPING, "");
  let stop: (() => void) | null = registerKeyHandler({
    current: {
      onKeyDown({ key }) {
        // Space plays, unless it stands between words.
        if (!text && (key.length > 1 || key === " ")) return false;
        if (key === "Backspace") text = text.slice(0, -1);
        else if (key.length === 1) text += key;
        body.setAttribute(AWAITS_TYPING, text && "words");
        return true;
      },
    },
  });
  return {
    isOver: () => stop === null,
    hasBegun: () => text !== "",
    end() {
      if (!stop) return;
      stop();
      stop = null;
      body.removeAttribute(AWAITS_TYPING);
      if (text) setCurrentComposerDraft((draft) => draft + text);
    },
  };
}

/** Until this chat has come. */
export async function typeAhead<Chat>(coming: Promise<Chat>): Promise<Chat> {
  const typing = keepEarlyTyping();
  return coming.finally(typing.end);
}
