import type { WebSocket } from "ws";
import type { FromDocument, ToDocument } from "./messages.ts";
import { decodeCopy, encodeCopy, type PackedValues } from "./structuredCopy.ts";

/** The document at the other end of a socket. */
export interface DocumentPeer {
  send(channel: string, ...payload: unknown[]): void;
  close(): void;
}

interface DocumentHandlers {
  answer(channel: string, args: unknown[]): unknown;
  receive(channel: string, payload: unknown[]): void;
}

/**
 * In bytes. A browser reads a message in pieces of a thousand bytes, each of which interrupts the page: what the engine
 * reports fifteen times a second would cost it a whole millisecond each time. Short messages arrive sooner as they are, and
 * so do long ones.
 */
const [LEAST_COMPRESSED, MOST_COMPRESSED] = [4_000, 200_000];

export function serveChannel(socket: WebSocket, { answer, receive }: DocumentHandlers): DocumentPeer {
  const packed: PackedValues = { last: [] };

  function post(message: ToDocument) {
    if (socket.readyState !== socket.OPEN) return;
    const bytes = encodeCopy(message);
    const compress = bytes.length > LEAST_COMPRESSED && bytes.length < MOST_COMPRESSED;
    socket.send(bytes, { compress });
  }

  async function answerCall(id: number, channel: string, args: unknown[]) {
    try {
      post(["answer", id, await answer(channel, args)]);
    } catch (error) {
      post(["failure", id, messageOf(error)]);
    }
  }

  // A listener that fails ends as an unhandled rejection, which the process can outlive; nobody waits for an answer.
  const receiveMessage = async (channel: string, payload: unknown[]) => receive(channel, payload);

  socket.on("message", (data: Buffer) => {
    const message = readMessage(data, packed);
    // Nothing that this layer's own script sent.
    if (!message) return socket.close();
    if (message[0] === "call") void answerCall(message[1], message[2], message[3]);
    else void receiveMessage(message[1], message[2]);
  });
  socket.on("error", () => socket.terminate());

  return { send: (channel, ...payload) => void post(["event", channel, payload]), close: () => socket.close() };
}

function readMessage(data: Buffer, packed: PackedValues): FromDocument | null {
  try {
    const message = decodeCopy(data, packed) as FromDocument;
    const [kind, ...rest] = message;
    const [channel, args] = kind === "call" ? rest.slice(1) : rest;
    return (kind === "call" || kind === "send") && typeof channel === "string" && Array.isArray(args) ? message : null;
  } catch {
    return null;
  }
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
