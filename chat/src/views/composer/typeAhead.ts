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

let isWrittenForNext = (): boolean => false;

/** Whether what is written here goes along to a chat that is still to come, and isn't to be sent in this one. */
export const isForNextChat = (): boolean => isWrittenForNext();

/** Who was writing to the chat before goes on there until another one is shown, which then gets these letters. */
function bringLettersAlong(): () => void {
  const { currentChatId: left, startPrompt } = chatStore.getState();
  if (!left) return () => {};
  const readDraft = () => chatStore.getState().composerDraftsByChatId.get(left) ?? "";
  const before = readDraft();
  const isWritten = () => readDraft() !== before || chatStore.getState().startPrompt !== startPrompt;
  isWrittenForNext = isWritten;
  const unsubscribe = chatStore.subscribe(({ currentChatId }) => {
    if (currentChatId === left) return;
    stop();
    const draft = readDraft();
    if (draft === before || !draft.startsWith(before)) return;
    chatStore.getState().setComposerDraft(left, before);
    setCurrentComposerDraft((next) => draft.slice(before.length) + next);
  });
  function stop() {
    unsubscribe();
    if (isWrittenForNext === isWritten) isWrittenForNext = () => false;
  }
  return stop;
}

/**
 * Until this chat has come, which then gets the focus. Who presses something else meanwhile goes on there, but for the message:
 * that is the new chat's.
 */
export async function typeAhead<Chat extends { readonly id: string }>(coming: Promise<Chat>): Promise<Chat> {
  const typing = keepEarlyTyping();
  const onPress = ({ target }: PointerEvent) => {
    if (!(target instanceof Element && target.closest(".composer-box"))) typing.release();
  };
  window.addEventListener("pointerdown", onPress, { capture: true });
  try {
    const chat = await coming;
    if (!typing.isOver()) shellStore.getState().requestComposerFocus(chat.id);
    return chat;
  } finally {
    window.removeEventListener("pointerdown", onPress, { capture: true });
    typing.end();
  }
}
