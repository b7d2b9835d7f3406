import type { NoticeAction } from "@corvane/agent";

/** What the page asks of the machine it runs on, without knowing that it is a desktop. */
export interface PlatformAdapter {
  /** The stored access token. */
  getAuthToken(): Promise<string | null | undefined>;
  /** Hands the access token to the main process, which calls the hosted service too; null takes it back. */
  setAuthToken(token: string | null): Promise<void>;
  getInstallationId(): Promise<string | undefined>;
  getClientVersion(): Promise<string | undefined>;
  notify(level: "info" | "warn" | "error", message: string, action?: NoticeAction, until?: Promise<unknown>): void;
  /** Sends what is still waiting to be synchronised. */
  flushPendingSync(): Promise<void>;
  /** Before the studio ends, it waits for the handler. */
  onFlushPendingSync(handler: () => Promise<void>): () => void;
  /** In the user's browser. */
  openExternal(address: string): void;
}
