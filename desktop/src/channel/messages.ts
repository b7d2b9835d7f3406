/** What crosses the socket between a document and the main process. */
export type FromDocument =
  [kind: "call", id: number, channel: string, args: unknown[]] | [kind: "send", channel: string, payload: unknown[]];

export type ToDocument =
  | [kind: "answer", id: number, value: unknown]
  | [kind: "failure", id: number, message: string]
  | [kind: "event", channel: string, payload: unknown[]];

/** A request for which the page stands still. The pointer's place on the screen comes with it. */
export type SyncQuestion = [channel: string, args: unknown[], pointer: { x: number; y: number } | null];
/** With the answer comes whether the application wants the user to drag a file out of the window. */
export type SyncAnswer = [kind: "answer", value: unknown, hasDraggedFile: boolean] | [kind: "failure", message: string];

/** Channels with this beginning are the layer's own; everything else belongs to the application. */
export const OWN_CHANNEL = "desktop:";
