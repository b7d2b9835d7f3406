import type { EngineProjectSnapshot, ProjectOperation, ProjectSyncEvent } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";

/** An edit on its way to the hosted service. The base is the revision that it was made on. */
export interface ApplyOpsRequest {
  readonly clientOpId: string;
  readonly baseRevision: number;
  readonly ops: readonly ProjectOperation[];
}

/** The service defines the fields; the studio passes them through. */
export type Presence = Readonly<Record<string, unknown>>;

export type RealtimeClientMessage =
  | { readonly type: "subscribe"; readonly projectId: string }
  | ({ readonly type: "apply_ops"; readonly projectId: string } & ApplyOpsRequest)
  | (Presence & { readonly type: "presence.update"; readonly projectId: string });

/** The hosted service refused an edit, or the whole subscription: then no operation is named. */
export interface RealtimeRejection {
  readonly projectId: string;
  readonly clientOpId: string;
  readonly reason: string;
  readonly snapshot: EngineProjectSnapshot;
}

export type RealtimeServerMessage =
  | { readonly type: "snapshot"; readonly snapshot: EngineProjectSnapshot }
  | { readonly type: "event" | "applied"; readonly event: ProjectSyncEvent }
  | ({ readonly type: "reject" } & RealtimeRejection)
  | (Presence & { readonly type: "presence" })
  /** Another studio of the same user has written in the chat. */
  | { readonly type: "chat"; readonly projectId: string; readonly chatId: string };

/** Null for what isn't JSON. A message of an unknown type is passed over by whoever reads it. */
export function parseRealtimeMessage(text: unknown): RealtimeServerMessage | null {
  try {
    const message: unknown = JSON.parse(String(text));
    return isRecord(message) ? (message as unknown as RealtimeServerMessage) : null;
  } catch {
    return null;
  }
}
