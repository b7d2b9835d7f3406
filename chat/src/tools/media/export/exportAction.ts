import {
  type ExportKind,
  exportEncodingFromSettings,
  type MediaExportRequest,
  type MediaExportSummary,
  validateExportReadinessBinding,
} from "@corvane/agent";
import { mediaExportKindForAction, type RequestMediaActionInput } from "@corvane/agent-contracts";
import {
  buildMixRenderPlan,
  buildStemRenderPlans,
  cancelMediaExport,
  explainUnusableSounds,
  loadExportAudioSettings,
  type MediaExportOutcome,
  onExportCommitting,
  PROJECT_CHANGED_MESSAGE,
  runMediaExport,
  settleChanges,
} from "@corvane/editors/media";
import { waitForAskedInstruments } from "@corvane/editors/transport";
import { errorMessageOf } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { holdOthersChanges } from "@corvane/page/project/sync";
import { isProjectContextMismatch } from "../../ports/projectBoundToolPort.ts";
import type { ToolWarning } from "../../results/toolResultEnvelope.ts";
import type { MediaActionContext, MediaActionHandler, MediaRequestPhase } from "../requests/mediaAction.ts";
import { type MediaActionOutcome, mediaActionCanceled, mediaActionFailure } from "../results/mediaOutcome.ts";
import { collectMidiExportTracks } from "./collectMidiExportTracks.ts";
import { soloedTrackNames, TRACKS_SOLOED } from "./soloedTrackNames.ts";

type ExportInput = Extract<RequestMediaActionInput, { action: `export_${string}` }>;

const FORMAT_HINTS: Readonly<Record<ExportKind, string>> = {
  midi: "midi",
  mix: "wav",
  stems: "wav",
  project_bundle: "project_bundle",
};

/** Thrown on the way to an export that can't be. */
class ExportRefusal extends Error {
  readonly outcome: MediaActionOutcome;
  constructor(outcome: MediaActionOutcome) {
    super(outcome.status);
    this.outcome = outcome;
  }
}

const refuse = (code: string, message: string): never => {
  throw new ExportRefusal(mediaActionFailure(code, message));
};

/** The user chooses where to, and the main process writes the files. */
export function createExportAction(context: MediaActionContext, { action }: ExportInput): MediaActionHandler {
  const { projectId, requestId, clientOpId, port, notify } = context;
  const kind = mediaExportKindForAction(action);
  let phase: MediaRequestPhase = "awaiting_user";
  let errorMessage: string | undefined;
  let isCancelled = false;
  let isWithMainProcess = false;
  let running: Promise<MediaActionOutcome> | undefined;
  /** Files lie in the user's folder: whatever comes later, they are told of. */
  let written: MediaActionOutcome | undefined;

  function enter(next: MediaRequestPhase): void {
    phase = next;
    notify();
  }

  async function exportProject(): Promise<MediaActionOutcome> {
    enter("active");
    const outcome = await attempt();
    if ("export" in outcome) written = outcome;
    errorMessage = outcome.status === "failure" ? outcome.error.message : undefined;
    enter(outcome.status);
    return outcome;
  }

  async function attempt(): Promise<MediaActionOutcome> {
    const release = holdOthersChanges(projectId);
    try {
      const answer = await run(await prepare());
      const hasChanged = answer.status === "failure" && answer.message === PROJECT_CHANGED_MESSAGE;
      // An edit has come between. As long as nobody has said where to, nobody has to hear of it.
      const outcome = await toOutcome(hasChanged && phase === "active" ? await run(await prepare()) : answer);
      return outcome.status === "success" ? { ...outcome, warnings: soloWarnings() } : outcome;
    } catch (error) {
      if (error instanceof ExportRefusal) return error.outcome;
      // What a project that was left answers, says nothing about the export.
      if (!isWanted()) return mediaActionCanceled("Export canceled");
      if (isProjectContextMismatch(error)) {
        return mediaActionFailure("PROJECT_CONTEXT_MISMATCH", "Project switched before export");
      }
      const message = errorMessageOf(error, "Failed to prepare export");
      const isEngineMissing = /ready|engine|unavailable/i.test(message);
      return mediaActionFailure(isEngineMissing ? "DEVICE_UNAVAILABLE" : "EXPORT_FAILED", message);
    } finally {
      release();
    }
  }

  /** The user may have listened to one track while the card was waiting. */
  function soloWarnings(): ToolWarning[] {
    const soloed = kind === "mix" ? soloedTrackNames(port.getSnapshot()) : "";
    const message = `Solo is on, so the file holds only ${soloed}. If the whole song was wanted, tell the user, turn it off and export again.`;
    return soloed ? [{ code: TRACKS_SOLOED, message }] : [];
  }

  const isWanted = () => !isCancelled && context.isCurrent();
  function requireWanted(): void {
    if (!isWanted()) throw new ExportRefusal(mediaActionCanceled("Export canceled"));
  }

  async function prepare(): Promise<MediaExportRequest> {
    async function isReady() {
      if (kind === "mix" || kind === "stems") await waitForAskedInstruments();
      // Who has given the export up meanwhile may be playing again: that would end now.
      requireWanted();
    }
    await settleChanges(projectId, isReady).catch((error) => {
      requireWanted();
      return refuse("EXPORT_NOT_READY", errorMessageOf(error, "The latest changes are still being saved"));
    });
    requireWanted();
    // What the agent itself still changes.
    await context.commit(() => {});
    requireWanted();
    const readiness = await port.getExportReadiness({ kind, formatHint: FORMAT_HINTS[kind] }).catch((error) => {
      if (isProjectContextMismatch(error)) throw error;
      return refuse("EXPORT_NOT_READY", errorMessageOf(error, "Export readiness check failed"));
    });
    requireWanted();
    const workingGeneration = port.getWorkingGeneration();
    const [blocker] = validateExportReadinessBinding({
      readiness,
      expectedProjectId: projectId,
      expectedWorkingGeneration: workingGeneration,
      expectedKind: kind,
    });
    if (blocker || !readiness.ready) {
      const [assetId] = readiness.missingAssetIds;
      const isAboutSound = assetId !== undefined && (!blocker || blocker.message.includes(assetId));
      refuse(
        "EXPORT_NOT_READY",
        isAboutSound
          ? await explainUnusableSounds(getWorkingAppView(), readiness.missingAssetIds)
          : (blocker?.message ?? "Export is not ready"),
      );
    }
    const projectName = port.getSnapshot().projectName.trim();
    return {
      action,
      projectId,
      workingGeneration,
      requestId,
      clientOpId,
      readiness,
      ...(projectName && { projectName }),
      ...(await buildPayload({ projectId, workingGeneration })),
    };
  }

  async function buildPayload(
    project: Pick<MediaExportRequest, "projectId" | "workingGeneration">,
  ): Promise<Pick<MediaExportRequest, "midi" | "mixPlan" | "stemPlans" | "encoding">> {
    if (kind === "project_bundle") return {};
    if (kind === "midi") {
      const midi = collectMidiExportTracks(port);
      if (midi.tracks.length === 0) refuse("EXPORT_NOT_READY", "No MIDI notes are available to export");
      return { midi };
    }
    const encoding = exportEncodingFromSettings(await loadExportAudioSettings());
    const request = { ...project, sampleRate: encoding.sampleRate };
    return kind === "mix"
      ? { encoding, mixPlan: await buildMixRenderPlan(port, request) }
      : { encoding, stemPlans: await buildStemRenderPlans(port, request) };
  }

  async function run(request: MediaExportRequest): Promise<MediaExportOutcome> {
    requireWanted();
    const stopListening = onExportCommitting((progress) => {
      if (progress.requestId === requestId && phase === "active") enter("committing");
    });
    isWithMainProcess = true;
    try {
      return await runMediaExport(request);
    } finally {
      isWithMainProcess = false;
      stopListening();
    }
  }

  function giveUp(): void {
    isCancelled = true;
    if (isWithMainProcess) void cancelMediaExport({ requestId, clientOpId, projectId });
  }

  return {
    getPhase: () => phase,
    getFields: () => ({ ...(errorMessage && { errorMessage }), committed: false }),
    async handleGesture(gesture) {
      if (gesture !== "open_picker") return undefined;
      running ??= exportProject();
      return running;
    },
    async cancel(reason) {
      giveUp();
      // Before the main process has it, nothing can come of it any more.
      if (isWithMainProcess) await running;
      if (written) return written;
      phase = "canceled";
      return mediaActionCanceled(reason);
    },
    cleanup: giveUp,
  };
}

const FAILURE_CODES: Readonly<Record<string, string>> = {
  readiness_blocked: "EXPORT_NOT_READY",
  engine_failed: "DEVICE_UNAVAILABLE",
  asset_failed: "MISSING_ASSET",
};

/** The folder's name may be the user's own. */
const forAgent = ({ destination: { kind, displayName }, ...summary }: MediaExportSummary): MediaExportSummary => ({
  ...summary,
  destination: { kind, displayName },
});

async function toOutcome(answer: MediaExportOutcome): Promise<MediaActionOutcome> {
  if (answer.status === "success") return { status: "success", kind: "export", export: forAgent(answer.export) };
  if (answer.status === "cancelled" || answer.code === "cancelled") return mediaActionCanceled("Export canceled");
  const { code, missingAssetIds = [] } = answer;
  const message =
    missingAssetIds.length > 0 ? await explainUnusableSounds(getWorkingAppView(), missingAssetIds) : answer.message;
  if (code === "rollback_incomplete") {
    const text = message || "Export rollback was incomplete and may require recovery.";
    return {
      ...mediaActionFailure("EXPORT_PARTIAL", text, false),
      ...(answer.export && { export: forAgent(answer.export) }),
    };
  }
  const isRetryable = code === "readiness_blocked" || code === "engine_failed";
  return mediaActionFailure(FAILURE_CODES[code] ?? "EXPORT_FAILED", message || "Export failed", isRetryable);
}
