/*
 * Renders a mix plan into one audio file and puts it at the chosen destination. The file is
 * rendered and encoded completely before the transaction begins, so the destination isn't held up
 * by a long render. The store, engine and encoder are reached through the deps, which also decide
 * what counts as the current revision. In mixDeps.ts, a change of the loop or the editing grid
 * alone doesn't count as a new one.
 */
import type { ExportEncoding } from "@corvane/agent";
import {
  assertAuthoritativeRevision,
  type BoundExport,
  chooseDestination,
  failureOf,
  transactionFailure,
} from "./boundExport.ts";
import { type EncodedRender, removeExportFile } from "./encodedMixRender.ts";
import { LEGACY_EXPORT_ENCODING, withEncodingExtension } from "./exportEncoding.ts";
import { reportTrustedExportError } from "./exportErrors.ts";
import { sanitizeExportDisplayName } from "./exportNames.ts";
import { type ExportServiceResult, exportFailure } from "./exportResults.ts";
import {
  encodeVerifiedFile,
  fileInformation,
  guardReadiness,
  type MixExportDeps,
  renderPlanWithSamples,
  stageRenderedFile,
} from "./renderedPlan.ts";
import { TrustedExportDestination } from "./trustedExportDestination.ts";

const KIND = "mix";

interface MixExport extends BoundExport {
  /**
   * Without it, LEGACY_EXPORT_ENCODING applies, and the file name takes its format from there.
   */
  encoding?: ExportEncoding;
  /** Names the file in a folder. */
  projectName?: string;
}

/** Asks for a file, and writes the sound of the whole project into it, or that of one track for a bounce. */
export async function exportMixWithChooser(
  request: MixExport & { chooseDestination: () => Promise<TrustedExportDestination | null> },
  deps: MixExportDeps,
): Promise<ExportServiceResult> {
  // Renamed, because a local chooseDestination would hide the imported function that is called
  // below.
  const { chooseDestination: choose, ...mix } = request;
  const blocked = await guardReadiness(KIND, mix, deps);
  if (blocked) return blocked;
  const destination = await chooseDestination(KIND, choose);
  return TrustedExportDestination.isTrusted(destination) ? exportMix({ ...mix, destination }, deps) : destination;
}

export async function exportMix(
  request: MixExport & { destination: TrustedExportDestination },
  deps: MixExportDeps,
): Promise<ExportServiceResult> {
  const { destination, encoding = LEGACY_EXPORT_ENCODING, projectName = "Corvane Project" } = request;
  if (!TrustedExportDestination.isTrusted(destination)) return exportFailure(KIND, "destination_invalid");
  // exportMixWithChooser has asked this before its dialog. It is asked again because the engine or
  // the project may have changed while the dialog was open.
  const blocked = await guardReadiness(KIND, request, deps);
  if (blocked) return blocked;
  try {
    // A long song is rendered for minutes, and nobody wants to wait that long to hear of a folder that can't be used.
    await destination.assertWritable();
  } catch (error) {
    reportTrustedExportError("mix-destination", error);
    return transactionFailure(KIND, error, destination);
  }

  let mix: Awaited<ReturnType<typeof buildAndRenderMix>>;
  try {
    mix = await buildAndRenderMix(request, deps);
  } catch (error) {
    reportTrustedExportError("mix-render", error);
    return failureOf(KIND, error, "render_failed");
  }

  const { format } = encoding;
  // For a project "Demo" and the format "wav", the name handed over is "Demo.wav", with "mix.wav"
  // as the fallback.
  const name = sanitizeExportDisplayName(`${projectName}.${format}`, `mix.${format}`);
  const fileName = withEncodingExtension(name, encoding);
  try {
    const files = await destination.runTransaction(async (transaction) => {
      // In a folder the name must not collide with another file, so the transaction allocates it.
      // For a chosen file the name is passed as built.
      const isFolder = destination.kind === "directory";
      await stageRenderedFile(
        transaction,
        isFolder ? transaction.allocateUniqueFileName(fileName) : fileName,
        mix.file,
      );
      // Rendering can take minutes, in which the project may be edited. A mismatch throws inside
      // the callback and so ends as a transaction failure.
      await assertAuthoritativeRevision(request, deps);
    });
    return {
      status: "success",
      kind: KIND,
      destination: destination.toSummary(),
      files: files.map((file) => ({ ...file, ...mix.information })),
    };
  } catch (error) {
    reportTrustedExportError("mix-transaction", error);
    return transactionFailure(KIND, error, destination);
  } finally {
    // The encoded file is only an intermediate one, and is removed after success and failure
    // alike, before the caller gets the answer. When the rendering itself fails, this point isn't
    // reached, as no file was handed over.
    await removeExportFile(mix.file.encodedPath);
  }
}

async function buildAndRenderMix(
  bound: BoundExport,
  deps: MixExportDeps,
): Promise<{ file: EncodedRender; information: ReturnType<typeof fileInformation> }> {
  // buildMixPlan throws when the request brought no plan, or one for another project or revision.
  // exportMix catches that together with the errors of the rendering.
  const render = await renderPlanWithSamples(deps.buildMixPlan(bound), bound, deps);
  // The frame count of the render goes into the encoding and into the information below, so both
  // speak of the same length.
  const file = await encodeVerifiedFile(render, render.frameCount, bound, deps, "Mix");
  return { file, information: fileInformation(file, render, render.frameCount) };
}
