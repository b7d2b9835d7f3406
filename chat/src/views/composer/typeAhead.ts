import { shellStore } from "@corvane/page/appState";
import { AWAITS_TYPING, registerKeyHandler } from "@corvane/page/keyboard";
import { chatStore } from "../../state/chatSlice.ts";
import { setCurrentComposerDraft } from "./useComposerDraft.ts";

interface EarlyTyping {
  isOver(): boolean;
  hasBegun(): boolean;
  /** Lets the keys mean the studio again. */
  release(): void;
  /** Puts it into the message of the chat that is open by now, before what was typed in there since. */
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
  const stopBringing = bringLettersAlong();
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
  function release() {
    if (!stop) return;
    stop();
    stop = null;
    stopBringing();
    body.removeAttribute(AWAITS_TYPING);
  }
  return {
    isOver: () => stop === null,
    hasBegun: () => text !== "",
    release,
    end() {
      release();
      if (text) setCurrentComposerDraft((draft) => text + draft);
      text = "";
    },
  };
}

/** Who was writing to the chat before goes on there until another one is shown, which then gets these letters. */
function bringLettersAlong(): () => void {
  const left = chatStore.getState().currentChatId;
  if (!left) return () => {};
  const readDraft = () => chatStore.getState().composerDraftsByChatId.get(left) ?? "";
  const before = readDraft();
  const stop = chatStore.subscribe(({ currentChatId }) => {
    if (currentChatId === left) return;
    stop();
    const draft = readDraft();
    if (draft === before || !draft.startsWith(before)) return;
    chatStore.getState().setComposerDraft(left, before);
    setCurrentComposerDraft((next) => draft.slice(before.length) + next);
  });
  return stop;
}

/** Until this chat has come, which then gets the focus. Who presses something else meanwhile goes on there. */
export async function typeAhead<Chat extends { readonly id: string }>(coming: Promise<Chat>): Promise<Chat> {
  const typing = keepEarlyTyping();
  window.addEventListener("pointerdown", typing.release, { capture: true, once: true });
  try {
    const chat = await coming;
    if (!typing.isOver()) shellStore.getState().requestComposerFocus(chat.id);
    return chat;
  } finally {
    window.removeEventListener("pointerdown", typing.release, { capture: true });
    typing.end();
  }
}
