/*
 * Keeps studios in step over WebSockets. An upgrade request is checked and tied to a session, and
 * each open socket then becomes a listener in one shared set, hearing at most one project at a
 * time. Edits sent by a studio go to the edited projects, whose applied events come back through
 * onApplied and go out to the listeners of that project. Presence, chat news and deletions are
 * sent from the same set.
 */
import type { IncomingMessage, Server } from "node:http";
import type { Duplex } from "node:stream";
import { uuidSchema } from "@corvane/project-ops";
import { type WebSocket, WebSocketServer } from "ws";
import { z } from "zod";
import { findSession, type SignedIn } from "../accounts/sessions.ts";
import type { ChatNews } from "../chats/keptMessages.ts";
import { checkCaller } from "../http/callers.ts";
import { addressOf } from "../http/httpServer.ts";
import { Refusal } from "../http/refusal.ts";
import { checked } from "../http/requestBody.ts";
import type { JsonText } from "../http/router.ts";
import { applyRequestSchema } from "../projects/applyOperations.ts";
import type { EditedProjects } from "../projects/editedProjects.ts";
import type { ServiceDatabase } from "../store/openDatabase.ts";

const PATH = "/agent/realtime";
/** Tells the studio to renew its session and to come back. */
const REFRESH_AUTH_CLOSE_CODE = 4001;
/**
 * A studio that falls silent is dropped at the second round after its last pong, so within 30 to
 * 60 seconds.
 */
const PING_MS = 30_000;
/**
 * Handed to ws as maxPayload: a larger message ends the connection before it reaches `take`.
 */
const MAX_MESSAGE_BYTES = 16 * 1024 * 1024;
/** A studio that takes up so little of what it is sent has to begin anew. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

const projectId = uuidSchema;
/**
 * `source` is left out because `take` sets it itself. Presence is a loose object, so fields
 * unknown here are kept and passed on to the other studios.
 */
const messageSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("subscribe"), projectId }),
  z.object({ type: z.literal("apply_ops"), projectId, ...applyRequestSchema.omit({ source: true }).shape }),
  z.looseObject({ type: z.literal("presence.update"), projectId }),
]);

interface Listener extends SignedIn {
  readonly socket: WebSocket;
  /** The project whose changes it hears. */
  projectId?: string;
  /**
   * Cleared with each ping and set again by the pong.
   */
  isAlive: boolean;
}

export interface RealtimeHub {
  endSession(sessionId: string): void;
  /** Tells the user's other studios. */
  tellOfChat(news: ChatNews): void;
  /**
   * The session that deleted the project isn't told.
   */
  tellOfDeletion(projectId: string, deletedBy: SignedIn): void;
  close(): void;
}

export function openRealtimeHub(
  server: Server,
  names: ReadonlySet<string>,
  db: ServiceDatabase,
  projects: EditedProjects,
): RealtimeHub {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES });
  const listeners = new Set<Listener>();

  server.on("upgrade", (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    // Who breaks the connection off is gone, and needs no answer. Unheard, that would end the service.
    socket.on("error", () => {});
    try {
      const { pathname, searchParams } = addressOf(request);
      checkCaller(request.headers, names);
      if (pathname !== PATH) throw new Refusal(404, "NOT_FOUND", "Not Found");
      // The session is looked up only here, not with each message, so signing out has to go
      // through endSession to cut off an open socket.
      const session = findSession(db, searchParams.get("token") ?? "");
      sockets.handleUpgrade(request, socket, head, (opened) => {
        // A refused handshake would look like a lost connection.
        if (session) listen(opened, session);
        else opened.close(REFRESH_AUTH_CLOSE_CODE, "Please sign in.");
      });
    } catch (error) {
      // No WebSocket exists yet, so the refusal is written to the raw socket as a bare HTTP
      // answer. Anything but a Refusal becomes a 500.
      const status = error instanceof Refusal ? error.status : 500;
      socket.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
    }
  });

  function listen(socket: WebSocket, session: SignedIn): void {
    const listener: Listener = { ...session, socket, isAlive: true };
    listeners.add(listener);
    // The one place where a listener leaves the set. A terminated socket closes too, so it also
    // ends up here.
    socket.on("close", () => listeners.delete(listener));
    socket.on("error", () => socket.terminate());
    socket.on("pong", () => {
      listener.isAlive = true;
    });
    // Nobody awaits this handler, so everything is caught within it; a rejection would otherwise
    // go unhandled. `take` answers refused subscriptions and edits itself, which leaves mainly
    // unreadable messages for the close below.
    socket.on("message", async (data) => {
      try {
        await take(listener, String(data));
      } catch (error) {
        if (!(error instanceof Refusal)) console.error("A realtime message failed:", error);
        socket.close(1008, "The message can't be read.");
      }
    });
  }

  async function take(listener: Listener, text: string): Promise<void> {
    const message = checked(messageSchema, parseJson(text));
    const { userId } = listener;
    if (message.type === "presence.update") {
      // Presence for a project the studio hasn't subscribed to is dropped without an answer.
      if (listener.projectId !== message.projectId) return;
      const { type: _, ...presence } = message;
      // `type` and `userId` come after the spread, so a userId in the message can't replace that
      // of the session.
      sendToProject(message.projectId, JSON.stringify({ ...presence, type: "presence", userId }), listener);
      return;
    }
    const clientOpId = message.type === "apply_ops" ? message.clientOpId : "";
    try {
      if (message.type === "subscribe") {
        const snapshot = projects.snapshotFor(userId, message.projectId);
        // Set only after snapshotFor has succeeded, so a refused subscription leaves the studio
        // with the project it heard before. Nothing is awaited between snapshot and subscription,
        // so no event can slip in between them.
        listener.projectId = message.projectId;
        send(listener, JSON.stringify({ type: "snapshot", snapshot }));
      } else {
        const { type: _, projectId, ...request } = message;
        const { text } = await projects.apply(userId, projectId, { ...request, source: "realtime" });
        // `text` is JSON already and is put in as it is. The sender isn't left out of the events
        // either, so a subscribed one is sent both messages.
        send(listener, `{"type":"applied","event":${text}}`);
      }
    } catch (error) {
      // A refused request is answered with the project as it stands, so the studio can go back to
      // that, and the socket stays open. Other errors go on to the message handler, which logs
      // them and closes.
      if (!(error instanceof Refusal)) throw error;
      const snapshot = projects.snapshotOrNothing(userId, message.projectId);
      const rejection = { type: "reject", projectId: message.projectId, clientOpId, reason: error.message, snapshot };
      send(listener, JSON.stringify(rejection));
    }
  }

  function sendToProject(projectId: string, text: string, except?: Listener): void {
    for (const listener of listeners) {
      if (listener.projectId === projectId && listener !== except) send(listener, text);
    }
  }

  function send({ socket }: Listener, text: string): void {
    // What a slow studio hasn't taken waits in this process's memory, so beyond 64 MiB the
    // connection is cut rather than fed further.
    if (socket.bufferedAmount > MAX_WAITING_BYTES) socket.terminate();
    else socket.send(text);
  }

  const stopHearing = projects.onApplied((projectId: string, event: JsonText) =>
    sendToProject(projectId, `{"type":"event","event":${event.text}}`),
  );

  const pings = setInterval(() => {
    for (const listener of listeners) {
      // Still false from the last round means that no pong came in between. A new listener starts
      // as true and so outlasts its first round.
      if (!listener.isAlive) listener.socket.terminate();
      listener.isAlive = false;
      listener.socket.ping();
    }
  }, PING_MS);

  return {
    endSession(sessionId) {
      for (const listener of listeners) {
        if (listener.sessionId === sessionId) listener.socket.close(REFRESH_AUTH_CLOSE_CODE, "Signed out.");
      }
    },
    tellOfChat({ userId, sessionId, projectId, chatId }) {
      const text = JSON.stringify({ type: "chat", projectId, chatId });
      for (const listener of listeners) {
        // Sessions are compared, not sockets, so a second socket of the same session isn't told
        // either.
        const isOther = listener.userId === userId && listener.sessionId !== sessionId;
        if (isOther && listener.projectId === projectId) send(listener, text);
      }
    },
    tellOfDeletion(projectId, { sessionId, userId }) {
      const snapshot = projects.snapshotOrNothing(userId, projectId);
      const end = { type: "reject", projectId, clientOpId: "", reason: "This project was deleted.", snapshot };
      for (const listener of listeners) {
        if (listener.projectId !== projectId || listener.sessionId === sessionId) continue;
        // Unsubscribes the studio, so nothing more about this project reaches it. Its socket stays
        // open, and it can subscribe to another.
        listener.projectId = undefined;
        send(listener, JSON.stringify(end));
      }
    },
    close() {
      // Left running, the timer would keep the process alive.
      clearInterval(pings);
      stopHearing();
      for (const { socket } of listeners) socket.close(1001, "The service ends.");
      sockets.close();
    },
  };
}

/**
 * Turns the syntax error into a Refusal, which the message handler doesn't log as a failure of the
 * service.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Refusal(400, "INVALID_REQUEST", "The message isn't JSON.");
  }
}
