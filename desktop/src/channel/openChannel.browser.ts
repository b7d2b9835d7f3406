/*
 * Gives a document one object through which it calls, messages and listens to the main process.
 * Calls and messages are packed to bytes and go over a WebSocket, which opens only after a ticket
 * has been fetched; until then they queue up. Answers find their caller by number, events by
 * channel name. Synchronous calls take a separate blocking request and carry the last known
 * pointer position. Once the connection has ended it isn't opened again: pending and later calls
 * are rejected, and messages are dropped.
 */
import type { PageChannel } from "../pageChannel.ts";
import type { FromDocument, SyncAnswer, SyncQuestion, ToDocument } from "./messages.ts";
import { decodeCopy, encodeCopy, type PackedValues } from "./structuredCopy.ts";

export interface DocumentChannel extends Omit<PageChannel, "filePath"> {
  /** Runs when the application wants a file to be dragged out, before the call returns that made it say so. */
  onFileDrag(listener: () => void): void;
  /** Runs when the main process has closed the channel, or has gone. */
  onClose(listener: () => void): void;
}

/** Opens this document's road to the main process. What is sent before it stands waits in line. */
export function openChannel(role: "frame" | "page", pageId: string, pageKey: string): DocumentChannel {
  const headers = { "x-desktop-page-key": pageKey };
  /** None before there is a ticket for it. */
  let socket: WebSocket | null = null;
  let isOver = false;
  const waiting: Uint8Array<ArrayBuffer>[] = [];
  const packed: PackedValues = { last: [] };
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ run(...payload: unknown[]): void }>>();
  const closeListeners: (() => void)[] = [];
  let calledBefore = 0;
  let fileDragListener = () => {};

  // The message is packed at once, even if it has to wait, so what the caller changes afterwards
  // doesn't alter what is sent.
  const post = (message: FromDocument) => {
    const bytes = encodeCopy(message, packed);
    if (socket?.readyState === WebSocket.OPEN) socket.send(bytes);
    else if (!isOver) waiting.push(bytes);
  };

  // A WebSocket in the browser can't be given headers of its own, so the page key goes with the
  // ticket request and the ticket then goes into the socket's address.
  async function open() {
    const answer = await fetch("/.desktop/ticket", { method: "POST", headers });
    if (!answer.ok) return end();
    const place = new URLSearchParams({ role, page: pageId, ticket: await answer.text() });
    const opened = new WebSocket(`ws://${location.host}/.desktop/channel?${place}`);
    opened.binaryType = "arraybuffer";
    opened.onopen = () => {
      // The socket counts as open by now and this loop isn't interrupted, so nothing posted later
      // can get ahead of the line.
      for (const bytes of waiting.splice(0)) opened.send(bytes);
    };
    opened.onclose = end;
    opened.onmessage = ({ data }) => receive(decodeCopy(new Uint8Array(data)) as ToDocument);
    socket = opened;
  }

  // A refused ticket, a failed request and a closed socket all lead here. Every open call is
  // rejected, or its caller would wait forever.
  function end() {
    isOver = true;
    for (const { reject } of calls.values()) reject(new Error("The connection to the application has ended."));
    calls.clear();
    for (const listener of closeListeners) listener();
  }

  function receive(message: ToDocument) {
    if (message[0] === "event") {
      // Going through a copy lets a listener take itself off, or add another, without changing
      // this round.
      for (const { run } of [...(listeners.get(message[1]) ?? [])]) {
        try {
          run(...message[2]);
        } catch (error) {
          // The error is reported as uncaught, and the remaining listeners still get the event.
          reportError(error);
        }
      }
      return;
    }
    const call = calls.get(message[1]);
    calls.delete(message[1]);
    if (message[0] === "answer") call?.resolve(message[2]);
    else call?.reject(new Error(message[2]));
  }

  open().catch(end);

  return {
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        // Thrown inside the promise's executor, this reaches the caller as a rejection, as does an
        // error from packing the arguments.
        if (isOver) throw new Error("The connection to the application has ended.");
        const id = ++calledBefore;
        // An answer can't come in before the next line, since messages are handled only after this
        // code has run through. If packing fails, no entry is left behind in the map.
        post(["call", id, channel, args]);
        calls.set(id, { resolve, reject });
      }),
    send: (channel, ...payload) => post(["send", channel, payload]),
    // This doesn't use the socket, so it works before that is open and can overtake messages that
    // still wait in line.
    callSync(channel, ...args) {
      const answer = askSync(
        `/.desktop/sync?page=${pageId}`,
        encodeCopy([channel, args, pointer] as SyncQuestion),
        headers,
      );
      const [kind, value, hasDraggedFile] = decodeCopy(answer) as SyncAnswer;
      if (kind === "failure") throw new Error(value as string);
      if (hasDraggedFile) fileDragListener();
      return value;
    },
    on(channel, run) {
      // A new object for each registration lets the same function be registered twice, and each
      // returned function takes off just its own. Calling that one again does nothing.
      const listener = { run };
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => void known.delete(listener);
    },
    onFileDrag(listener) {
      // There is one such listener at a time; a later one replaces it, whereas close listeners add
      // up.
      fileDragListener = listener;
    },
    onClose: (listener) => void closeListeners.push(listener),
  };
}

/** The only request that holds a page still takes its answer as text, so each character carries one byte. */
function askSync(address: string, body: XMLHttpRequestBodyInit, headers: Record<string, string>): Uint8Array {
  const request = new XMLHttpRequest();
  request.open("POST", address, false);
  for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
  request.overrideMimeType("text/plain; charset=x-user-defined");
  request.send(body);
  if (request.status !== 200) throw new Error(`The application answered with status ${request.status}.`);
  // This charset turns bytes from 0x80 up into characters from U+F780 up, and the mask undoes
  // that: 0xE9 arrives as U+F7E9 and becomes 0xE9 again.
  return Uint8Array.from(request.responseText, (character) => character.charCodeAt(0) & 0xff);
}

let pointer: SyncQuestion[2] = null;
for (const type of ["pointermove", "pointerdown", "pointerup"] as const) {
  // Listening in the capture phase gets the position before the page's own elements handle the
  // event. Until the first such event the position is null.
  addEventListener(type, ({ screenX: x, screenY: y }) => (pointer = { x, y }), { capture: true, passive: true });
}
