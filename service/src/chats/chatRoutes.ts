/*
 * Serves the chats of signed-in users: each handler checks its input, makes sure that the project
 * or chat belongs to the user, and leaves the work to the chat rows or the kept messages. Listing
 * needs no such check, as its query filters by user. Loaded messages go out as the text in which
 * they are stored, without being parsed.
 */
import { apiContracts } from "@corvane/api-contracts";
import { z } from "zod";
import type { ForUsers } from "../accounts/signedIn.ts";
import { checked, MIB, readJson } from "../http/requestBody.ts";
import { contractRoute, JsonText, type Route } from "../http/router.ts";
import { ownProject } from "../projects/projectAccess.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { type ChatRow, changeChat, chatRecordOf, createChat, ownChat } from "./chatRows.ts";
import { type KeptMessages, messageSchema } from "./keptMessages.ts";

const MAX_MESSAGES_BYTES = 64 * MIB;

const OK = { ok: true };
/**
 * A title that is left out stays as it is, while null clears it.
 */
const title = z.string().max(1000).nullish();
const newChatSchema = z.object({ projectId: z.string(), title });
const chatChangeSchema = z.object({ title, metadata: z.record(z.string(), z.unknown()).optional() });
const messagesSchema = z.object({ messages: z.array(messageSchema) });

export function chatRoutes(db: ServiceDatabase, kept: KeptMessages, forUsers: ForUsers): Route[] {
  const { create, get, list, update, remove, loadMessages, saveMessages } = apiContracts.chats;
  return [
    contractRoute(
      create,
      forUsers(async ({ request, userId }) => {
        const chat = await readJson(request, newChatSchema);
        ownProject(db, userId, chat.projectId);
        return createChat(db, userId, chat);
      }),
    ),
    contractRoute(
      list,
      forUsers(({ userId, query }) => {
        const { projectId } = checked(z.object({ projectId: z.string() }), Object.fromEntries(query));
        const sql = "SELECT * FROM chats WHERE project_id = ? AND user_id = ? ORDER BY updated_at DESC";
        return { chats: statement<ChatRow>(db, sql).all(projectId, userId).map(chatRecordOf) };
      }),
    ),
    contractRoute(
      get,
      forUsers(({ userId, params }) => chatRecordOf(ownChat(db, userId, params.chatId))),
    ),
    contractRoute(
      update,
      forUsers(async ({ request, userId, sessionId, params }) => {
        const change = await readJson(request, chatChangeSchema);
        // Read only after the body has arrived: the metadata are merged into this row, and one
        // read before the wait could undo a change made meanwhile.
        const chat = ownChat(db, userId, params.chatId);
        changeChat(db, chat, change);
        // `chat` still holds the title from before the update. Changed metadata alone are told to
        // nobody.
        if (change.title !== undefined && change.title !== chat.title) kept.tellOfTitle(chat, sessionId);
        return OK;
      }),
    ),
    contractRoute(
      remove,
      forUsers(({ userId, params }) => {
        // `ownChat` throws before the statement runs, so somebody else's chat is never deleted.
        statement(db, "DELETE FROM chats WHERE id = ?").run(ownChat(db, userId, params.chatId).id);
        return OK;
      }),
    ),
    contractRoute(
      loadMessages,
      forUsers(({ userId, params }) => new JsonText(`{"messages":${ownChat(db, userId, params.chatId).messages}}`)),
    ),
    contractRoute(
      saveMessages,
      forUsers(async ({ request, userId, sessionId, params }) => {
        const { messages } = await readJson(request, messagesSchema, MAX_MESSAGES_BYTES);
        // The chat is looked up after the wait for the body, so the merge starts from the messages
        // stored now.
        kept.save(ownChat(db, userId, params.chatId), messages, sessionId);
        return OK;
      }),
    ),
  ];
}
