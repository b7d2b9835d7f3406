/*
 * Takes a request through validation, a readiness assessment, the destination dialog and the run,
 * and turns thrown errors into failed answers. Requests are matched by project and clientOpId: one
 * with lasting files is replayed, a running one is joined, and otherwise a run starts.
 * Cancellations are kept by requestId and looked up before the dialog, when a destination arrives
 * and when the run has ended. All this state lives in the memory of one coordinator.
 */
import {
  type MediaExportCancelRequest,
  type MediaExportProgress,
  type MediaExportRequest,
  type MediaExportResult,
  mediaExportEvents,
  sendPlainEvent,
} from "@corvane/agent";
import type { DesktopPage, DesktopWindow } from "@corvane/desktop";
import { isRecord } from "@corvane/sound-catalog";
import { assessAuthoritativeReadiness } from "./authoritativeReadiness.ts";
import type { ExportDestinationChooser } from "./destinationChooser.ts";
import { reportTrustedExportError } from "./exportErrors.ts";
import { rememberExportFolder } from "./exportedFolders.ts";
import { isLasting, type LastingResult, markInFlightJoin, pathFreeResult, replay } from "./mediaExportAnswer.ts";
import { isWritten, kindForAction, kindOfInput, validateMediaExportInput } from "./mediaExportInput.ts";
import { isEngineReady } from "./mixDeps.ts";
import { type ExportSurroundings, runExport } from "./runExport.ts";
import type { TrustedExportDestination } from "./trustedExportDestination.ts";

/**
 * When a 65th entry comes in, the oldest one goes, and a repeat of that request starts a new run.
 */
const MAX_COMPLETED_EXPORTS = 64;

export interface MediaExportCoordinatorDeps {
  /** Looked up for each export: the audio host's service is made when it is first needed. */
  getSurroundings(): ExportSurroundings;
  getMainWindow(): DesktopWindow | null;
  chooser: ExportDestinationChooser;
}

/**
 * The key of a request has only its project and clientOpId. A repeat must also agree with the
 * earlier request in these two.
 */
type Binding = Pick<MediaExportRequest, "action" | "workingGeneration">;

/** Runs the exports that the page asks for. One that is asked for twice is written once, with one dialog. */
export class MediaExportCoordinator {
  readonly #deps: MediaExportCoordinatorDeps;
  /**
   * Holds the promise itself, so that a second request can wait for the same run.
   */
  readonly #running = new Map<string, Binding & { run: Promise<MediaExportResult> }>();
  /** What lies in the user's folders, the oldest first. Plain failures may be tried again. */
  readonly #completed = new Map<string, Binding & { result: LastingResult }>();
  /**
   * Keyed by requestId. A cancellation is noted without asking whether its run exists, so it may
   * arrive before the request does.
   */
  readonly #cancelled = new Map<string, Partial<MediaExportCancelRequest>>();

  constructor(deps: MediaExportCoordinatorDeps) {
    this.#deps = deps;
  }

  /** Never fails: whatever goes wrong is an answer. */
  async runWithChooser(page: DesktopPage | null, input: unknown): Promise<MediaExportResult> {
    try {
      const message = validateMediaExportInput(input);
      if (message !== undefined) return refusal(input, message);
      const request = input as MediaExportRequest;
      // Project "p1" and clientOpId "op7" give "p1::op7". The requestId isn't part of it, so a
      // retry under a new requestId still finds the earlier export.
      const key = `${request.projectId}::${request.clientOpId}`;
      // Nothing is awaited between this lookup and the entry that #start makes in #running. An
      // await in between would let two equal requests both miss and open two dialogs.
      const earlier = this.#completed.get(key) ?? this.#running.get(key);
      if (!earlier) return await this.#start(key, request, page);
      // Otherwise an export_mix that reuses the clientOpId of an export_midi would be answered
      // with the MIDI files.
      if (earlier.action !== request.action || earlier.workingGeneration !== request.workingGeneration) {
        return refusal(input, "clientOpId was reused with a different export action or revision");
      }
      return "result" in earlier ? replay(earlier.result) : markInFlightJoin(await earlier.run);
    } catch (error) {
      return exportFailed(input, error);
    }
  }

  /** Before the destination is chosen, this ends the export. After that it runs to its end. */
  cancel(input: unknown): { ok: true } | { ok: false; error: string } {
    const { requestId, clientOpId, projectId } = isRecord(input) ? input : {};
    if (!isWritten(requestId)) return { ok: false, error: "requestId is required" };
    this.#cancelled.set(requestId, {
      ...(typeof clientOpId === "string" && { clientOpId }),
      ...(typeof projectId === "string" && { projectId }),
    });
    // This says that the cancellation is noted, and not that the export has ended.
    return { ok: true };
  }

  #isCancelled({ requestId, clientOpId, projectId }: MediaExportRequest): boolean {
    const cancelled = this.#cancelled.get(requestId);
    if (!cancelled) return false;
    // A member that the cancellation left out matches whatever the request has. If it named "op8",
    // a request with "op7" goes on, even under the same requestId.
    return (cancelled.clientOpId ?? clientOpId) === clientOpId && (cancelled.projectId ?? projectId) === projectId;
  }

  async #start(key: string, request: MediaExportRequest, page: DesktopPage | null): Promise<MediaExportResult> {
    const { action, workingGeneration, requestId } = request;
    const run = this.#run(request, page);
    this.#running.set(key, { action, workingGeneration, run });
    try {
      const result = await run;
      // Comes before the entry leaves #running, so a repeat finds the export in one map or the
      // other. A plain failure or a cancellation isn't stored, and its clientOpId can start a new
      // run.
      if (isLasting(result)) this.#remember(key, { action, workingGeneration, result });
      return result;
    } finally {
      this.#running.delete(key);
      // A cancellation that stayed here would also end a later run with the same requestId.
      this.#cancelled.delete(requestId);
    }
  }

  #remember(key: string, completed: Binding & { result: LastingResult }): void {
    this.#completed.set(key, completed);
    // A Map keeps the order of insertion, so its first key is the oldest. A replay doesn't move an
    // entry to the end.
    if (this.#completed.size > MAX_COMPLETED_EXPORTS) this.#completed.delete(this.#completed.keys().next().value!);
  }

  async #run(request: MediaExportRequest, page: DesktopPage | null): Promise<MediaExportResult> {
    const cancelled = { status: "cancelled", kind: kindForAction(request.action) } as const;
    const around = this.#deps.getSurroundings();
    const assessed = await assessAuthoritativeReadiness(request, {
      repo: around.repo,
      userDataPath: around.userDataPath,
      isEngineReady: () => isEngineReady(around.audioHost),
    });
    // An assessment with a status is already the final answer. Any other is what runExport needs
    // to go on.
    if ("status" in assessed) return pathFreeResult(assessed, request.workingGeneration);
    // The assessment is awaited, and whoever cancelled meanwhile should see no dialog.
    if (this.#isCancelled(request)) return cancelled;

    const served = await runExport(request, assessed, this.#watchedChooser(request, page), around);
    const result = pathFreeResult(served, request.workingGeneration);
    // A cancellation takes the place of a plain failure, but never of files: the page must hear of
    // those that were written or that remain.
    return this.#isCancelled(request) && !isLasting(result) ? cancelled : result;
  }

  /** A destination that comes after the cancellation counts as none. With any other, the work begins. */
  #watchedChooser(request: MediaExportRequest, page: DesktopPage | null): ExportDestinationChooser {
    const { chooser } = this.#deps;
    const accept = (destination: TrustedExportDestination | null) => {
      // The dialog may have been open for long, so the cancellation is looked up again. Past this
      // line the folder is remembered and the page hears that the export is "committing".
      if (!destination || this.#isCancelled(request)) return null;
      rememberExportFolder(request.requestId, destination.getAbsolutePathForTransaction(), destination.kind);
      this.#emitProgress(request, page);
      return destination;
    };
    return {
      chooseDirectory: async (options) => accept(await chooser.chooseDirectory(options)),
      chooseFile: async (options) => accept(await chooser.chooseFile(options)),
    };
  }

  #emitProgress({ requestId, clientOpId, projectId }: MediaExportRequest, caller: DesktopPage | null): void {
    const progress: MediaExportProgress = { requestId, clientOpId, projectId, phase: "committing" };
    const window = this.#deps.getMainWindow();
    const main = window && !window.isDestroyed() ? window.page : null;
    // The caller is often the main page itself, and the Set keeps it from getting the event twice.
    // Each page has its own try, so one that fails costs neither the other page its event nor the
    // user the export.
    for (const page of new Set([caller, main])) {
      try {
        if (page && !page.isDestroyed()) sendPlainEvent(page, mediaExportEvents.progress, progress);
      } catch (error) {
        console.debug("[media-export] a page missed the progress:", error);
      }
    }
  }
}

const refusal = (input: unknown, message: string): MediaExportResult => ({
  status: "failure",
  ...kindMember(input),
  code: "destination_invalid",
  message,
});

/**
 * The error itself goes to the report. The page gets a fixed text, since the message of a file
 * error can contain a path.
 */
export function exportFailed(input: unknown, error: unknown): MediaExportResult {
  reportTrustedExportError("media-export/run-with-chooser", error);
  return { status: "failure", ...kindMember(input), code: "write_failed", message: "Export failed" };
}

function kindMember(input: unknown) {
  const kind = kindOfInput(input);
  // Spreading undefined adds nothing, so an answer without a known kind has no kind member at all.
  return kind && { kind };
}
