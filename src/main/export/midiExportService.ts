/*
 * Writes the tracks of a project that have notes into a folder, one MIDI file for each. All files
 * are first made in memory, so a track that can't be rendered leaves the folder untouched, and
 * then they are staged in one transaction. The revision is checked before the rendering and again
 * after the staging, because the project may change in between.
 */
import { setImmediate } from "node:timers/promises";
import { createCanonicalMidiUint8Array, type MidiExportInput } from "@corvane/agent";
import {
  assertAuthoritativeRevision,
  type BoundExport,
  chooseDestination,
  failureOf,
  type RevisionSource,
  readinessFailure,
  transactionFailure,
} from "./boundExport.ts";
import { reportTrustedExportError } from "./exportErrors.ts";
import { sanitizeExportDisplayName } from "./exportNames.ts";
import { type ExportServiceResult, exportFailure } from "./exportResults.ts";
import { collisionFreeNames, orderTracks } from "./trackOrder.ts";
import { TrustedExportDestination } from "./trustedExportDestination.ts";

const KIND = "midi";

interface MidiExport extends BoundExport, MidiExportInput {}

/** Asks for a folder, and writes a MIDI file into it for each track that has notes. */
export async function exportMidiWithChooser(
  request: MidiExport & { chooseDirectory: () => Promise<TrustedExportDestination | null> },
  source: RevisionSource,
): Promise<ExportServiceResult> {
  const { chooseDirectory, ...midi } = request;
  // Checked before the dialog, so that nobody picks a folder for an export that is blocked
  // already. exportMidiProject checks again, since the dialog takes time and the function can be
  // called directly.
  const blocked = readinessFailure(KIND, midi);
  if (blocked) return blocked;
  const destination = await chooseDestination(KIND, chooseDirectory);
  // What isn't a destination here is already a finished result, and goes back as it is.
  return TrustedExportDestination.isTrusted(destination)
    ? exportMidiProject({ ...midi, destination }, source)
    : destination;
}

export async function exportMidiProject(
  request: MidiExport & { destination: TrustedExportDestination },
  source: RevisionSource,
): Promise<ExportServiceResult> {
  const { destination, tempo, timeSignature, trackOrder } = request;
  // A destination for a single file won't do, since there may be several tracks.
  if (!TrustedExportDestination.isTrusted(destination) || destination.kind !== "directory") {
    return exportFailure(KIND, "destination_invalid");
  }
  const blocked = readinessFailure(KIND, request);
  if (blocked) return blocked;
  try {
    await assertAuthoritativeRevision(request, source);
  } catch (error) {
    reportTrustedExportError("midi-revision", error);
    return failureOf(KIND, error, "readiness_blocked");
  }

  // Tracks without notes go before the names are made, so they use up no number. If the first of
  // two unnamed tracks is empty, the second gets "Track 1" as its fallback name.
  const tracks = orderTracks(request.tracks, trackOrder).filter(
    ({ notes }) => Array.isArray(notes) && notes.length > 0,
  );
  if (tracks.length === 0) return exportFailure(KIND, "readiness_blocked");
  const names = buildCollisionSafeMidiFileNames(tracks);
  const files: Uint8Array[] = [];
  try {
    for (const { notes, name, percussion } of tracks) {
      files.push(createCanonicalMidiUint8Array(notes, tempo, { name, timeSignature, percussion }));
      // Others get their turn between two long tracks.
      await setImmediate();
    }
  } catch (error) {
    reportTrustedExportError("midi-render", error);
    return exportFailure(KIND, "render_failed");
  }

  try {
    const written = await destination.runTransaction(async (transaction) => {
      for (const [index, bytes] of files.entries()) {
        // The files and the names both follow the order of the filtered tracks, so one index fits
        // both.
        await transaction.stageBytes(transaction.allocateUniqueFileName(names[index]), bytes);
      }
      // It must stay inside the callback: an error here makes the transaction fail, while after it
      // the files would already be written.
      await assertAuthoritativeRevision(request, source);
    });
    return { status: "success", kind: KIND, destination: destination.toSummary(), files: written };
  } catch (error) {
    reportTrustedExportError("midi-transaction", error);
    return transactionFailure(KIND, error, destination);
  }
}

export function buildCollisionSafeMidiFileNames(tracks: readonly { name?: string }[]): string[] {
  return collisionFreeNames(
    tracks.map(({ name }, index) => sanitizeExportDisplayName(name, `Track ${index + 1}`)),
    "mid",
  );
}
