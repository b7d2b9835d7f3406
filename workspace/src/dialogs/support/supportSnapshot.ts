/*
 * Builds the record of the page's state that goes with a support report and keeps its JSON within
 * 64 KiB. describeFacts sorts the given facts into sections; buildSupportSnapshot then measures
 * the result and applies one reducer after another until it fits, or throws. No store is read
 * here: the caller gathers the facts, and only the time is filled in when it is missing. The
 * reducers return copies and leave the snapshot they are given as it was.
 */
import type { CatalogLifecycle, SidecarDiagnostics } from "@corvane/agent";
import type { CorrelationContext, OpQueueEntry } from "@corvane/page/project/core";
import type { ProjectSyncState } from "@corvane/page/project/sync";
import type { EngineHealth } from "@corvane/playback/host";
import { buildAudioSection } from "./audioSection.ts";

const SCHEMA_VERSION = 2;
const MAX_SNAPSHOT_BYTES = 64 * 1024;
/**
 * Cuts the list only. pendingCount is passed on as given, so it can be higher than the number of
 * entries.
 */
const MAX_OUTBOX_ENTRIES = 20;

/** The page at the moment of a report. */
export interface SupportFacts {
  readonly projectId: string | null;
  readonly projectName: string | null;
  readonly trackId: string | null;
  readonly chatId: string | null;
  readonly url: string | null;
  readonly userAgent: string | null;
  /** As the main process tells it. */
  readonly runtimeInfo: object | null;
  readonly audioHealth: EngineHealth | null;
  readonly engineDiagnostics: SidecarDiagnostics | null;
  readonly syncStatus: ProjectSyncState;
  readonly pendingCount: number;
  readonly conflictReason: string | null;
  readonly lifecycle: CatalogLifecycle | null;
  readonly outbox: readonly Pick<OpQueueEntry, "clientOpId" | "state" | "attemptCount" | "lastError">[];
  readonly correlation: CorrelationContext | null;
  readonly capturedAt?: Date;
}

/**
 * Taken from what describeFacts returns, so a field added there is in the type at once, and a
 * reducer has to keep that shape.
 */
export type SupportSnapshot = ReturnType<typeof describeFacts>;

/** What can be done without, in the order in which it goes when a snapshot is too large. */
const REDUCERS: readonly ((snapshot: SupportSnapshot) => SupportSnapshot)[] = [
  (snapshot) => ({ ...snapshot, session: { ...snapshot.session, url: null } }),
  (snapshot) => ({ ...snapshot, session: { ...snapshot.session, userAgent: null } }),
  (snapshot) => ({ ...snapshot, session: { ...snapshot.session, projectName: null } }),
  (snapshot) => ({ ...snapshot, audio: { ...snapshot.audio, healthDetail: null } }),
  (snapshot) => ({ ...snapshot, audio: { ...snapshot.audio, healthTitle: null } }),
  (snapshot) => ({ ...snapshot, audio: { ...snapshot.audio, deviceName: null } }),
  (snapshot) => ({ ...snapshot, sync: { ...snapshot.sync, outbox: [] } }),
];

/**
 * The losses add up, as each reducer gets the result of the one before: by the time projectName
 * goes, url and userAgent are gone already.
 */
export function buildSupportSnapshot(facts: SupportFacts): SupportSnapshot {
  let snapshot = describeFacts(facts);
  for (const reduce of REDUCERS) {
    if (fits(snapshot)) return snapshot;
    snapshot = reduce(snapshot);
  }
  // The loop measures before each step, so the result of the last reducer is still unchecked here.
  if (fits(snapshot)) return snapshot;
  // Reached when what no reducer takes away, such as a very long conflictReason, is too large by
  // itself.
  throw new Error("Support snapshot exceeds maximum size");
}

/**
 * Counts UTF-8 bytes, not characters: "ä" is two. Exactly 65536 bytes still fit.
 */
const fits = (snapshot: SupportSnapshot) =>
  new TextEncoder().encode(JSON.stringify(snapshot)).length <= MAX_SNAPSHOT_BYTES;

function describeFacts(facts: SupportFacts) {
  const { projectId, projectName, trackId, chatId, url, userAgent, correlation } = facts;
  // The correlation's own chatId goes before the page's, which stands under session in either
  // case. A missing lastError is set to null because JSON.stringify would leave out the key of an
  // undefined value.
  return {
    schemaVersion: SCHEMA_VERSION,
    capturedAt: (facts.capturedAt ?? new Date()).toISOString(),
    session: { projectId, projectName, trackId, chatId, platform: "desktop", url, userAgent },
    app: withoutMissing(facts.runtimeInfo ?? {}),
    audio: buildAudioSection(facts.audioHealth, facts.engineDiagnostics),
    sync: {
      status: facts.syncStatus,
      pendingCount: facts.pendingCount,
      conflictReason: facts.conflictReason,
      lifecycle: facts.lifecycle,
      outbox: facts.outbox.slice(0, MAX_OUTBOX_ENTRIES).map(({ clientOpId, state, attemptCount, lastError }) => ({
        clientOpId,
        state,
        attemptCount,
        lastError: lastError ?? null,
      })),
    },
    correlation: withoutMissing({
      traceId: correlation?.traceId,
      runId: correlation?.runId,
      chatId: correlation?.chatId ?? chatId,
    }),
  };
}

/**
 * { version: "1.2.3", os: undefined } becomes { version: "1.2.3" }. Values such as 0, false and
 * empty text stay.
 */
const withoutMissing = (record: object): Record<string, unknown> =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== null));
