/*
 * Takes a render plan through its stages: samples are registered, the plan is rendered to PCM, the
 * PCM is encoded to a file, and the file is copied into a transaction. Each stage needs what the
 * one before returned. The project can change during all this, so its revision is compared with
 * the bound one before rendering, every two seconds during the long steps, and again after
 * encoding. A change ends the work with the revision's error.
 */
import { createReadStream } from "node:fs";
import type { ExportKind, ExportRenderPlan } from "@corvane/agent";
import { errorMessage } from "@corvane/sound-catalog";
import {
  assertAuthoritativeRevision,
  type BoundExport,
  failureOf,
  type RevisionSource,
  readinessFailure,
  revisionMismatchError,
} from "./boundExport.ts";
import {
  type EncodedExportRenderer,
  type EncodedRender,
  type PcmRender,
  removeExportFile,
} from "./encodedMixRender.ts";
import { type ExportedFile, ExportServiceError, reportTrustedExportError } from "./exportErrors.ts";
import type { ExportFailure } from "./exportResults.ts";
import type { TrustedExportTransaction } from "./trustedExportTransaction.ts";

// What a mix and the stems have in common: a plan becomes sound, the sound a file, and the file part of a transaction.

type SampleRegistration = ExportRenderPlan["sampleRegistrations"][number];

export interface StemTrack {
  trackId: string;
  name?: string;
}

export interface MixExportDeps extends RevisionSource {
  isEngineReady(): Promise<{ ready: boolean; detail?: string }>;
  /** The page's plans, which fail when there is none, or none for this state of the project. */
  buildMixPlan(bound: BoundExport): ExportRenderPlan;
  buildStemPlan(track: StemTrack, bound: BoundExport): ExportRenderPlan;
  /** Lets the audio host know a sample; fails for one that mustn't be read. */
  registerSampleAsset(registration: SampleRegistration): Promise<{ decoded: boolean; pendingInstall: boolean }>;
  unregisterSampleAsset(assetId: string): Promise<unknown>;
  renderer: EncodedExportRenderer;
}

export async function guardReadiness(
  kind: ExportKind,
  bound: BoundExport,
  deps: MixExportDeps,
): Promise<ExportFailure | undefined> {
  // A blocked export is answered before the engine is asked for anything.
  const blocked = readinessFailure(kind, bound);
  if (blocked) return blocked;
  try {
    const { ready, detail = "Engine not ready" } = await deps.isEngineReady();
    // Thrown only to reach the catch below, so that an engine that isn't ready and a changed
    // project are reported and answered in the same way.
    if (!ready) throw new Error(detail);
    await assertAuthoritativeRevision(bound, deps);
    return undefined;
  } catch (error) {
    reportTrustedExportError(`${kind}-engine`, error);
    return failureOf(kind, error, "engine_failed");
  }
}

/** The audio host knows the plan's samples only for as long as this takes. */
export async function renderPlanWithSamples(
  plan: ExportRenderPlan,
  bound: BoundExport,
  deps: MixExportDeps,
): Promise<PcmRender> {
  // Stands before the try: a plan that doesn't fit has registered nothing yet.
  assertPlanBinding(plan, bound);
  const registered: string[] = [];
  try {
    // One after another, and each id is noted as soon as the host has taken it. When the third of
    // five fails, the first two are still released below.
    for (const registration of plan.sampleRegistrations) await registerSample(registration, registered, deps);
    // Registering may have taken a while, and the repeated check first runs two seconds into the
    // render.
    await assertAuthoritativeRevision(bound, deps);
    return await whileUnchanged(bound, deps, (signal) => deps.renderer.renderPcm(plan, signal));
  } finally {
    for (const assetId of registered) {
      // A failed release is only reported. Thrown from here, it would replace the render's result
      // or error and leave the remaining samples registered.
      await deps.unregisterSampleAsset(assetId).catch((error) => reportTrustedExportError("sample-release", error));
    }
  }
}

/**
 * Nothing is checked before the first two seconds are over, so callers also check for themselves,
 * before or after the work.
 */
const CHANGE_CHECK_MS = 2000;

/** A song takes minutes, for nothing once the project has changed. */
async function whileUnchanged<Result>(
  bound: BoundExport,
  deps: MixExportDeps,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const change = new AbortController();
  // The timer awaits nothing, so a rejection has to be caught here. It becomes the reason of the
  // abort; later ones change nothing, since a signal keeps its first reason.
  const check = () => assertAuthoritativeRevision(bound, deps).catch((error) => change.abort(error));
  const timer = setInterval(check, CHANGE_CHECK_MS);
  try {
    return await work(change.signal);
  } catch (error) {
    // After an abort the work's own error tells only that it was stopped, while the reason tells
    // that the project changed. Work that finishes in spite of an abort still returns its result.
    throw change.signal.aborted ? change.signal.reason : error;
  } finally {
    clearInterval(timer);
  }
}

async function registerSample(
  registration: SampleRegistration,
  registered: string[],
  deps: MixExportDeps,
): Promise<void> {
  const { assetId } = registration;
  let outcome: { decoded: boolean; pendingInstall: boolean };
  try {
    outcome = await deps.registerSampleAsset(registration);
  } catch (error) {
    const message = `Sample asset registration failed: ${errorMessage(error)}`;
    throw new ExportServiceError(message, "asset_failed", {}, error);
  }
  // Noted before the outcome is judged: the host has accepted the id even when the sample turns
  // out not to be installed, and it has to be released then too.
  registered.push(assetId);
  // A sample that isn't decoded yet passes as long as its installation is pending.
  if (!outcome.decoded && !outcome.pendingInstall) {
    throw new ExportServiceError(`Sample asset not installed: ${assetId}`, "asset_failed");
  }
}

export function assertPlanBinding(plan: ExportRenderPlan, bound: BoundExport): void {
  if (plan.projectId !== bound.expectedProjectId) {
    const message = "The render plan belongs to a different project.";
    const blockers = [{ code: "READINESS_PROJECT_MISMATCH", message }];
    throw new ExportServiceError(message, "readiness_blocked", { blockers });
  }
  // A plan of the right project can still describe another state of it.
  if (plan.workingGeneration !== bound.expectedWorkingGeneration) throw revisionMismatchError();
}

export async function encodeVerifiedFile(
  render: PcmRender,
  frames: number,
  bound: BoundExport,
  deps: MixExportDeps,
  label: "Mix" | "Stem",
): Promise<EncodedRender> {
  const encoded = await whileUnchanged(bound, deps, (signal) => deps.renderer.encodePcm(render, frames, signal));
  // From here until it is returned, the encoded file belongs to this function, which removes it on
  // failure. Afterwards the caller has to.
  try {
    await assertAuthoritativeRevision(bound, deps);
    if (!encoded.encodedPath || encoded.byteLength <= 0) {
      throw new ExportServiceError(`${label} render produced empty output`, "render_failed");
    }
    return encoded;
  } catch (error) {
    await removeExportFile(encoded.encodedPath);
    throw error;
  }
}

export function stageRenderedFile(
  transaction: TrustedExportTransaction,
  fileName: string,
  { encodedPath, byteLength }: EncodedRender,
): Promise<ExportedFile> {
  return transaction.stageFile(fileName, async (writer) => {
    for await (const chunk of createReadStream(encodedPath)) await writer.write(chunk);
    // Compares what was written with the size known since encoding, so a file that was cut or has
    // grown in between isn't exported.
    if (writer.byteLength !== byteLength) {
      throw new ExportServiceError("Rendered export changed size while staging", "write_failed");
    }
  });
}

/** What the user is told of a file beside its name and size. */
export function fileInformation({ levels }: EncodedRender, { tailWasCut, sampleRate }: PcmRender, frames: number) {
  // A render without levels is described as silent. The duration is rounded to milliseconds:
  // 100,000 frames at 48,000 a second give 2.083.
  return {
    ...(levels ? { levels } : { isSilent: true as const }),
    ...(tailWasCut && { tailWasCut }),
    durationSeconds: Math.round((frames / sampleRate) * 1000) / 1000,
  };
}
