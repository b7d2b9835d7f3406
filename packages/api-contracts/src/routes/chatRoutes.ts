/*
 * Describes the routes that create, read, change and remove chats and their messages. Whole chats
 * are read with the record schema shared from `project-ops`, while changes answer only an
 * acknowledgement.
 */
import { chatRecordWireSchema } from "@corvane/project-ops";
import { z } from "zod";
import { apiContract } from "./apiContract.ts";
import { acknowledgementSchema } from "./commonSchemas.ts";

/**
 * Messages are checked only for being a list: each element is `unknown`, so whoever loads them has
 * to establish their shape. In `list`, by contrast, one chat that fails its schema fails the whole
 * answer.
 */
export const chatContracts = {
  create: apiContract({ id: "chats.create", method: "POST", route: "/agent/chats", response: chatRecordWireSchema }),
  get: apiContract({ id: "chats.get", method: "GET", route: "/agent/chats/:chatId", response: chatRecordWireSchema }),
  list: apiContract({
    id: "chats.list",
    method: "GET",
    route: "/agent/chats",
    response: z.object({ chats: z.array(chatRecordWireSchema) }),
  }),
  update: apiContract({
    id: "chats.update",
    method: "PATCH",
    route: "/agent/chats/:chatId",
    response: acknowledgementSchema,
  }),
  remove: apiContract({
    id: "chats.remove",
    method: "DELETE",
    route: "/agent/chats/:chatId",
    response: acknowledgementSchema,
  }),
  loadMessages: apiContract({
    id: "chats.loadMessages",
    method: "GET",
    route: "/agent/chats/:chatId/messages",
    response: z.object({ messages: z.array(z.unknown()) }),
  }),
  saveMessages: apiContract({
    id: "chats.saveMessages",
    method: "PUT",
    route: "/agent/chats/:chatId/messages",
    response: acknowledgementSchema,
  }),
};
