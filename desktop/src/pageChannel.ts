/**
 * The page's end of the road to the main process. The desktop layer hands it to the window's bridge script under the
 * name `desktopChannel`, a variable of that script alone: the page sees only what the script publishes.
 *
 *     declare const desktopChannel: PageChannel;
 *     const version = await desktopChannel.invoke("app/getVersion");
 */
export interface PageChannel {
  /** Rejects with the handler's message when the handler throws, and when no handler is there. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...payload: unknown[]): void;
  /** The page stands still until the answer is there; throws the handler's message. */
  callSync(channel: string, ...args: unknown[]): unknown;
  /** Returns the unsubscribe operation, which may be called more than once. */
  on(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** The path of a `File` that was dropped into the page or picked in it; empty when it has none. */
  filePath(file: object): string;
}
