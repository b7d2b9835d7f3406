/*
 * Renders all tracks to PCM first, then encodes and stages them one by one at the length of the
 * longest, inside a single transaction of the destination. The chooser variant checks readiness,
 * asks for the folder and passes on to the export itself, which checks readiness again because it
 * can also be called directly. The project's revision is checked before each render and once more
 * before the commit. Failures come back as results after the transaction has been rolled back, and
 * renders still waiting are discarded on the way out.
 */
import type { ExportEncoding } from "@corvane/agent";
import { assertAuthoritativeRevision, type BoundExport, chooseDestination, transactionFailure } from "./boundExport.ts";
import { type PcmRender, removeExportFile } from "./encodedMixRender.ts";
import { LEGACY_EXPORT_ENCODING } from "./exportEncoding.ts";
import { ExportDestinationError, ExportServiceError, reportTrustedExportError } from "./exportErrors.ts";
import { sanitizeExportDisplayName } from "./exportNames.ts";
import { type ExportServiceResult, exportFailure } from "./exportResults.ts";
import {
  encodeVerifiedFile,
  fileInformation,
  guardReadiness,
  type MixExportDeps,
  renderPlanWithSamples,
  type StemTrack,
  stageRenderedFile,
} from "./renderedPlan.ts";
import { collisionFreeNames, orderTracks } from "./trackOrder.ts";
import { TrustedExportDestination } from "./trustedExportDestination.ts";
import type { TrustedExportTransaction } from "./trustedExportTransaction.ts";

const KIND = "stems";

interface StemExport extends BoundExport {
  tracks: readonly StemTrack[];
  trackOrder?: readonly string[];
  encoding?: ExportEncoding;
}

/** Asks for a folder, and writes the sound of each track into it. All the files are equally long. */
export async function exportStemsWithChooser(
  request: StemExport & { chooseDirectory: () => Promise<TrustedExportDestination | null> },
  deps: MixExportDeps,
): Promise<ExportServiceResult> {
  const { chooseDirectory, ...stems } = request;
  // Readiness comes before the dialog, so nobody is asked for a folder when the export is blocked
  // anyway.
  const blocked = await guardReadiness(KIND, stems, deps);
  if (blocked) return blocked;
  const destination = await chooseDestination(KIND, chooseDirectory);
  // What comes back is either a destination or a finished result, such as a failure. Only the
  // destination passes isTrusted, and the result goes to the caller as it is.
  return TrustedExportDestination.isTrusted(destination) ? exportStems({ ...stems, destination }, deps) : destination;
}

export async function exportStems(
  request: StemExport & { destination: TrustedExportDestination },
  deps: MixExportDeps,
): Promise<ExportServiceResult> {
  const { destination, encoding = LEGACY_EXPORT_ENCODING, trackOrder } = request;
  // Checked at run time despite the type. A file destination is refused too, since several names
  // have to be resolved inside a folder.
  if (!TrustedExportDestination.isTrusted(destination) || destination.kind !== "directory") {
    return exportFailure(KIND, "destination_invalid");
  }
  const blocked = await guardReadiness(KIND, request, deps);
  if (blocked) return blocked;
  const tracks = orderTracks(request.tracks, trackOrder);
  if (tracks.length === 0) return exportFailure(KIND, "readiness_blocked");

  // The fallback number follows the sorted order, not the order of the request. Names are made
  // distinct after sanitizing, because two different names can become equal there: "Bass" and
  // "bass" with the format "wav" give "Bass.wav" and "bass (2).wav".
  const names = collisionFreeNames(
    tracks.map(({ name }, index) => sanitizeExportDisplayName(name, `Track ${index + 1}`)),
    encoding.format,
  );
  // Filled in the order of staging and joined by index with the files that the commit returns, so
  // both lists must keep the same order.
  const information: ReturnType<typeof fileInformation>[] = [];
  try {
    const files = await destination.runTransaction(async (transaction) => {
      const waiting = await renderStems(tracks, request, deps);
      // Renders of 48,000 and 96,000 frames give 96,000, and both files are encoded with that
      // length.
      const frames = waiting.reduce((longest, { frameCount }) => Math.max(longest, frameCount), 0);
      try {
        for (const name of names) {
          // There is one name and one render for each track, so the list can't run out. Taking the
          // render off first means that the cleanup below doesn't touch one that has been handed
          // on.
          const render = waiting.shift()!;
          information.push(await stageStem(transaction, name, { render, frames }, request, deps));
        }
      } finally {
        // Empty after a success. After a failure it holds the renders whose turn never came.
        await discardAll(waiting, deps);
      }
      // Encoding takes time in which the project may change. A failure here keeps runTransaction
      // from committing, so no file gets its name.
      await assertAuthoritativeRevision(request, deps);
    });
    return {
      status: "success",
      kind: KIND,
      destination: destination.toSummary(),
      files: files.map((file, index) => ({ ...file, ...information[index] })),
    };
  } catch (error) {
    reportTrustedExportError("stems-transaction", error);
    return transactionFailure(KIND, error, destination);
  }
}

/** How long the files must be is known only when all are rendered. */
async function renderStems(
  tracks: readonly StemTrack[],
  bound: BoundExport,
  deps: MixExportDeps,
): Promise<PcmRender[]> {
  const renders: PcmRender[] = [];
  try {
    for (const track of tracks) {
      await assertAuthoritativeRevision(bound, deps);
      renders.push(await asRendering(() => renderPlanWithSamples(deps.buildStemPlan(track, bound), bound, deps)));
    }
    return renders;
  } catch (error) {
    // The caller gets the list only on success, so the renders made so far have to be discarded
    // here.
    await discardAll(renders, deps);
    throw error;
  }
}

async function stageStem(
  transaction: TrustedExportTransaction,
  name: string,
  { render, frames }: { render: PcmRender; frames: number },
  bound: BoundExport,
  deps: MixExportDeps,
) {
  const encoded = await asRendering(() => encodeVerifiedFile(render, frames, bound, deps, "Stem"));
  try {
    // Outside asRendering, so that trouble with the destination isn't reported as a failed render.
    await stageRenderedFile(transaction, transaction.allocateUniqueFileName(name), encoded);
    return fileInformation(encoded, render, frames);
  } finally {
    // The encoded file is only the source for staging and goes whether or not that worked.
    await removeExportFile(encoded.encodedPath);
  }
}

/** What fails here has nothing to do with where the files go. */
async function asRendering<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    // These errors already carry their own reason, which wrapping would hide behind
    // "render_failed".
    if (error instanceof ExportServiceError || error instanceof ExportDestinationError) throw error;
    throw new ExportServiceError("A stem could not be rendered", "render_failed", {}, error);
  }
}

async function discardAll(renders: readonly PcmRender[], { renderer }: MixExportDeps): Promise<void> {
  for (const render of renders) await renderer.discardPcm(render);
}
