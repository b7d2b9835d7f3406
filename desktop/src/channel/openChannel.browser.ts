import type { PageChannel } from "../pageChannel.ts";
import type { FromDocument, SyncAnswer, SyncQuestion, ToDocument } from "./messages.ts";
import { decodeCopy, encodeCopy } from "./structuredCopy.ts";

export interface DocumentChannel extends Omit<PageChannel, "filePath"> {
  /** Runs when the application wants a file to be dragged out, before the call returns that made it say so. */
  onFileDrag(listener: (path: string) => void): void;
  /** Runs when the main process has closed the channel, or has gone. */
  onClose(listener: () => void): void;
}

/** Opens this document's road to the main process. What is sent before it stands waits in line. */
export function openChannel(role: "frame" | "page", pageId: string): DocumentChannel {
  const socket = new WebSocket(`ws://${location.host}/.desktop/channel?role=${role}&page=${pageId}`);
  socket.binaryType = "arraybuffer";
  const waiting: Uint8Array<ArrayBuffer>[] = [];
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ run(...payload: unknown[]): void }>>();
  const closeListeners: (() => void)[] = [];
  let calledBefore = 0;
  let fileDragListener: (path: string) => void = () => {};

  const post = (message: FromDocument) => {
    const bytes = encodeCopy(message);
    if (socket.readyState === WebSocket.CONNECTING) waiting.push(bytes);
    else socket.send(bytes);
  };

  socket.onopen = () => {
    for (const bytes of waiting.splice(0)) socket.send(bytes);
  };
  socket.onclose = () => {
    for (const { reject } of calls.values()) reject(new Error("The connection to the application has ended."));
    calls.clear();
    for (const listener of closeListeners) listener();
  };
  socket.onmessage = ({ data }) => {
    const message = decodeCopy(new Uint8Array(data)) as ToDocument;
    if (message[0] === "event") {
      for (const { run } of [...(listeners.get(message[1]) ?? [])]) {
        try {
          run(...message[2]);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const call = calls.get(message[1]);
    calls.delete(message[1]);
    if (message[0] === "answer") call?.resolve(message[2]);
    else call?.reject(new Error(message[2]));
  };

  return {
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        if (socket.readyState > WebSocket.OPEN) throw new Error("The connection to the application has ended.");
        const id = ++calledBefore;
        post(["call", id, channel, args]);
        calls.set(id, { resolve, reject });
      }),
    send: (channel, ...payload) => post(["send", channel, payload]),
    callSync(channel, ...args) {
      const answer = askSync(`/.desktop/sync?page=${pageId}`, encodeCopy([channel, args, pointer] as SyncQuestion));
      const [kind, value, draggedFile] = decodeCopy(answer) as SyncAnswer;
      if (kind === "failure") throw new Error(value as string);
      if (draggedFile) fileDragListener(draggedFile);
      return value;
    },
    on(channel, run) {
      const listener = { run };
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => void known.delete(listener);
    },
    onFileDrag(listener) {
      fileDragListener = listener;
    },
    onClose: (listener) => void closeListeners.push(listener),
  };
}

/** The only request that holds a page still takes its answer as text, so each character carries one byte. */
export function askSync(address: string, body: XMLHttpRequestBodyInit): Uint8Array {
  const request = new XMLHttpRequest();
  request.open("POST", address, false);
  request.overrideMimeType("text/plain; charset=x-user-defined");
  request.send(body);
  if (request.status !== 200) throw new Error(`The application answered with status ${request.status}.`);
  return Uint8Array.from(request.responseText, (character) => character.charCodeAt(0) & 0xff);
}

let pointer: SyncQuestion[2] = null;
for (const type of ["pointermove", "pointerdown", "pointerup"] as const) {
  addEventListener(type, ({ screenX: x, screenY: y }) => (pointer = { x, y }), { capture: true, passive: true });
}
