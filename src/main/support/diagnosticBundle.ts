/*
 * Answers the page's request for a support log with what the diagnostics store holds, the
 * summaries of the crash dumps and at most one dump in Base64. It collects afresh at each request
 * and keeps nothing in between. A dump that can't be read costs only the attachment, while the
 * rest of the bundle still goes out.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { diagnosticBundleEdge, registerPlainEdge } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import { type CrashDumpSummary, listCrashDumpSummaries } from "../diagnostics/crashDumps.ts";
import {
  SUPPORT_DIAGNOSTIC_BUNDLE_SCHEMA_VERSION,
  type SupportDiagnosticBundle,
} from "../diagnostics/productionLogStore.ts";
import { getStudioDiagnostics } from "../diagnostics/studioDiagnostics.ts";

/**
 * Counts the bytes of the file itself. Base64 makes them a third longer, so a dump of just this
 * size becomes about 2.8 million characters.
 */
export const MAX_ATTACHED_CRASH_DUMP_BYTES = 2 * 1024 * 1024;

interface CrashDumpAttachment {
  filename: string;
  contentBase64: string;
}

type AttachedDiagnosticBundle = SupportDiagnosticBundle & { crashDumpAttachment?: CrashDumpAttachment };

export function registerSupportDiagnosticBundleIpc({
  requests,
  assertTrustedSender,
}: {
  requests: Pick<PageRequests, "handle">;
  assertTrustedSender: (request: PageRequest) => void;
}): void {
  // The wrapper drops the arguments of the request, which would otherwise land in `now`.
  const getDiagnosticBundle = () => collectSupportDiagnosticBundle();
  registerPlainEdge(requests, diagnosticBundleEdge, { getDiagnosticBundle }, { assertTrustedSender });
}

/** What this run has logged, and its newest crash. Empty before the log exists. */
export async function collectSupportDiagnosticBundle(now = () => new Date()): Promise<AttachedDiagnosticBundle> {
  const capturedAt = now().toISOString();
  const diagnostics = getStudioDiagnostics();
  if (!diagnostics) return emptyBundle(capturedAt);
  const { store, crashDumpDirectory } = diagnostics;
  const crashDumps = listCrashDumpSummaries(crashDumpDirectory);
  const crashDumpAttachment = await readAttachableDump(crashDumps, crashDumpDirectory);
  // Without a dump the key is absent rather than null.
  return { ...store.getBundle({ capturedAt, crashDumps }), ...(crashDumpAttachment && { crashDumpAttachment }) };
}

const emptyBundle = (capturedAt: string): AttachedDiagnosticBundle => ({
  schemaVersion: SUPPORT_DIAGNOSTIC_BUNDLE_SCHEMA_VERSION,
  capturedAt,
  eventCount: 0,
  byteSize: 0,
  dropCounters: { events: 0, stderrLines: 0, consoleLines: 0 },
  events: [],
  sidecarStderrTail: "",
  consoleTail: "",
  crashDumps: [],
});

/** The newest dump that is small enough to send. */
export async function readAttachableDump(
  dumps: readonly CrashDumpSummary[],
  directory: string | null,
): Promise<CrashDumpAttachment | null> {
  // Takes the first that fits, so the list has to run from newest to oldest. Of dumps with 3 MiB,
  // 0 bytes and 4 bytes it picks the third.
  const dump = dumps.find(({ sizeBytes }) => isAttachable(sizeBytes));
  if (!directory || !dump) return null;
  try {
    const content = await readFile(join(directory, dump.filename));
    // It may have been written on since it was listed.
    if (!isAttachable(content.length)) return null;
    return { filename: dump.filename, contentBase64: content.toString("base64") };
  } catch {
    return null;
  }
}

/**
 * An empty dump tells nothing and is passed over, while one of exactly the limit still goes along.
 */
const isAttachable = (bytes: number) => bytes > 0 && bytes <= MAX_ATTACHED_CRASH_DUMP_BYTES;
