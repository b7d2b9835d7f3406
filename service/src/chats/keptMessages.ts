import { isCompactionSummaryMessage } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import type { UIMessage } from "ai";
import { z } from "zod";
import type { SignedIn } from "../accounts/sessions.ts";
import { keepAssetsNamedIn } from "../files/assetRows.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import type { ChatRow } from "./chatRows.ts";
import { mergeMessages } from "./mergeMessages.ts";

export const messageSchema = z.custom<UIMessage>(
  (value) =>
    isRecord(value) &&
    typeof value.id === "string" &&
    ["user", "assistant", "system"].includes(value.role as string) &&
    Array.isArray(value.parts) &&
    value.parts.every((part) => isRecord(part) && typeof part.type === "string"),
  "expected a chat message",
);

/** A chat has new messages or another title. The session is that of the studio which has brought it in, and knows it. */
export interface ChatNews extends SignedIn {
  readonly projectId: string;
  readonly chatId: string;
}

/** What is there once a studio's list was taken over. */
interface SavedMessages {
  readonly messages: readonly UIMessage[];
  /** Whether another studio has brought the message in. */
  isFromElsewhere(messageId: string): boolean;
  /** Whether the studio has sent no other list of the chat since. */
  isLatest(): boolean;
}

/** The messages of the chats that the service keeps. Several studios may write in one. */
export interface KeptMessages {
  save(chat: ChatRow, messages: readonly UIMessage[], sessionId: string): SavedMessages;
  tellOfTitle(chat: ChatRow, sessionId: string): void;
  onSaved(listener: (news: ChatNews) => void): void;
}

export function createKeptMessages(db: ServiceDatabase): KeptMessages {
  const listeners = new Set<(news: ChatNews) => void>();
  /** By chat and studio. */
  const latestSaves = new Map<string, symbol>();
  const tell = ({ id, user_id: userId, project_id: projectId }: ChatRow, sessionId: string) => {
    for (const listener of listeners) listener({ userId, sessionId, projectId, chatId: id });
  };
  return {
    save(chat, sent, sessionId) {
      const place = `${chat.id} ${sessionId}`;
      const save = Symbol();
      latestSaves.set(place, save);
      const isLatest = () => latestSaves.get(place) === save;
      const stored: readonly UIMessage[] = JSON.parse(chat.messages);
      const storedIds = new Set(stored.map(({ id }) => id));
      const senders = new Map(
        statement<{ id: string; sender: string }>(
          db,
          "SELECT message_id AS id, session_id AS sender FROM message_senders WHERE chat_id = ?",
        )
          .all(chat.id)
          .map(({ id, sender }) => [id, sender]),
      );
      const isOwn = (id: string) => senders.get(id) === sessionId;
      const isFromElsewhere = (id: string) => senders.has(id) && !isOwn(id);
      // Who has taken a message back needn't be who still shows it. What a summary stands for wasn't taken back.
      const isTakenBack = ({ id }: UIMessage) => !storedIds.has(id) && isFromElsewhere(id);
      const standing = stored.some(isCompactionSummaryMessage) ? sent : sent.filter((message) => !isTakenBack(message));
      const merged = mergeMessages(stored, standing, isOwn);
      const text = JSON.stringify(merged);
      if (text === chat.messages) return { messages: merged, isFromElsewhere, isLatest };
      const note = statement(db, "INSERT OR IGNORE INTO message_senders VALUES (?, ?, ?)");
      db.transaction(() => {
        statement(db, "UPDATE chats SET messages = ?, updated_at = ? WHERE id = ?").run(text, Date.now(), chat.id);
        for (const { id } of sent) if (!storedIds.has(id)) note.run(chat.id, id, sessionId);
        keepAssetsNamedIn(db, chat.project_id, text);
      })();
      tell(chat, sessionId);
      return { messages: merged, isFromElsewhere, isLatest };
    },
    tellOfTitle: tell,
    onSaved: (listener) => void listeners.add(listener),
  };
}
