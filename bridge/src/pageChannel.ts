/** The road to the main process, as the window gives it to the bridge and to nothing else in the page. */
export interface PageChannel {
  /** Rejects with the message of what went wrong on the other side. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...payload: unknown[]): void;
  /** The page stands still until the answer is there. */
  callSync(channel: string, ...args: unknown[]): unknown;
  /** Returns the unsubscribe operation, which may be called more than once. */
  on(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** The path of a file that was dropped or picked; empty when it has none. */
  filePath(file: object): string;
}

export type Unsubscribe = () => void;
