/** The real project store, in a process and on a database of its own. */
export function startStore(): Promise<{
  invoke(channel: string, args: readonly unknown[]): Promise<unknown>;
  stop(): Promise<void>;
}>;
