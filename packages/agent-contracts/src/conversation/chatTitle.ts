import { cutText } from "@corvane/sound-catalog";

/** In UTF-16 code units. */
export const CHAT_TITLE_MAX_CHARS = 64;

/** Whether nobody has named the chat yet. */
export function isDefaultChatTitle(title: string | null | undefined): boolean {
  const text = title?.trim().toLowerCase() ?? "";
  return text === "" || text === "new chat";
}

/** One line without needless blanks, cut to what a title may be long. */
export function normalizeChatTitle(text: string, maximum = CHAT_TITLE_MAX_CHARS): string {
  return cutText(text.replace(/\s+/g, " ").trim(), maximum).trim();
}
