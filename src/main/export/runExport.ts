/*
 * Picks the export service for a request's action and gives it what it needs. Each service gets
 * the project and generation that the page expects, and a way to ask for the present generation,
 * so it can notice that the project has moved on. Destinations go along as functions, so a dialog
 * opens only when a service calls for it. Mix and stems also need an encoding and the means to
 * render; a bundle needs its assets loaded first.
 */
import type { ExportReadiness, MediaExportRequest, ProjectState } from "@corvane/agent";
import type { EngineProjectSnapshot, WorkingGeneration } from "@corvane/project-ops";
import type { BoundExport, RevisionSource } from "./boundExport.ts";
import { type BundleAssetSource, loadBundleAssets, type ProjectBundleAsset } from "./bundleAssets.ts";
import type { ExportDestinationChooser } from "./destinationChooser.ts";
import { encodingDialogFilter, resolveExportEncoding } from "./exportEncoding.ts";
import { ExportServiceError, reportTrustedExportError } from "./exportErrors.ts";
import { sanitizeExportDisplayName } from "./exportNames.ts";
import type { ExportServiceResult } from "./exportResults.ts";
import { exportMidiWithChooser } from "./midiExportService.ts";
import { createMixDeps, getAuthoritativeWorkingGeneration, type MixSurroundings } from "./mixDeps.ts";
import { exportMixWithChooser } from "./mixExportService.ts";
import {
  PROJECT_BUNDLE_FILTER_NAME,
  PROJECT_BUNDLE_SAVE_EXTENSIONS,
  withProjectBundleExtension,
} from "./projectBundleNames.ts";
import { exportStemsWithChooser } from "./stemExportService.ts";
import type { TrustedExportDestination } from "./trustedExportDestination.ts";

const UNNAMED_PROJECT = "Corvane Project";

export interface ProjectBundleExport extends BoundExport {
  snapshot: EngineProjectSnapshot;
  /**
   * Belongs to the snapshot, as both come from the same project state. The expected generation
   * comes from the request, so the two can differ.
   */
  snapshotWorkingGeneration: WorkingGeneration;
  assets: readonly ProjectBundleAsset[];
  projectName?: string;
  chooseDestination: () => Promise<TrustedExportDestination | null>;
}

export type ExportProjectBundleWithChooser = (
  request: ProjectBundleExport,
  source: RevisionSource,
) => Promise<ExportServiceResult>;

export interface ExportSurroundings extends MixSurroundings {
  repo: MixSurroundings["repo"] & BundleAssetSource;
  exportProjectBundleWithChooser?: ExportProjectBundleWithChooser;
}

/** Hands the request to the service that it is for, with the dialog that it needs. */
export function runExport(
  request: MediaExportRequest,
  { state, readiness }: { state: ProjectState; readiness: ExportReadiness },
  chooser: ExportDestinationChooser,
  around: ExportSurroundings,
): Promise<ExportServiceResult> {
  const { projectId, workingGeneration, projectName } = request;
  // Taken from the request and not from the state, because these are what the page believes it is
  // exporting.
  const bound: BoundExport = {
    readiness,
    expectedProjectId: projectId,
    expectedWorkingGeneration: workingGeneration,
  };
  // Without a default, strict null checks make the compiler refuse a new action that has no case
  // here.
  switch (request.action) {
    case "export_midi": {
      // A request without MIDI data still reaches the service, with an empty list of tracks and a
      // tempo of 120.
      const { tracks = [], tempo = 120, timeSignature, trackOrder } = request.midi ?? {};
      const chooseDirectory = () =>
        chooser.chooseDirectory({
          title: "Choose MIDI export folder",
          defaultFolderName: projectName ?? "Corvane MIDI",
        });
      return exportMidiWithChooser(
        { ...bound, tracks, tempo, timeSignature, trackOrder, chooseDirectory },
        revisionSource(around),
      );
    }
    case "export_mix":
      return exportMix(request, bound, state, chooser, around);
    case "export_stems": {
      const encoding = resolveExportEncoding(request.encoding);
      // Only ids and names are passed on as tracks. The plans stay in the request, which
      // createMixDeps gets whole.
      const tracks = (request.stemPlans ?? []).map(({ trackId, name }) => ({ trackId, name }));
      const chooseDirectory = () =>
        chooser.chooseDirectory({
          title: "Choose stems export folder",
          defaultFolderName: `${projectName ?? UNNAMED_PROJECT} Stems`,
        });
      // The order of the stems is that of the plans in the request.
      return exportStemsWithChooser(
        { ...bound, encoding, tracks, trackOrder: tracks.map(({ trackId }) => trackId), chooseDirectory },
        createMixDeps(request, encoding, around, state),
      );
    }
    case "export_project_bundle":
      return exportBundle(request, bound, state, chooser, around);
  }
}

function exportMix(
  request: MediaExportRequest,
  bound: BoundExport,
  state: ProjectState,
  chooser: ExportDestinationChooser,
  around: ExportSurroundings,
): Promise<ExportServiceResult> {
  const { projectName, bounce } = request;
  const encoding = resolveExportEncoding(request.encoding);
  const filter = encodingDialogFilter(encoding);
  // Used for the dialog only. A bounce is named after its track, with this name as the fallback,
  // and the encoding's format is the ending in both cases.
  const name = plainName(projectName, UNNAMED_PROJECT);
  const chooseDestination = () =>
    chooser.chooseFile({
      title: bounce ? `Bounce to ${filter.name}` : "Export mix",
      defaultFileName: `${bounce ? plainName(bounce.trackName, name) : name}.${encoding.format}`,
      filters: [filter],
    });
  const deps = createMixDeps(request, encoding, around, state);
  // The project's name goes on as the page sent it, and stays undefined when there was none.
  return exportMixWithChooser({ ...bound, encoding, projectName, chooseDestination }, deps);
}

async function exportBundle(
  { projectId, projectName }: MediaExportRequest,
  bound: BoundExport,
  { workingSnapshot: snapshot, workingGeneration: snapshotWorkingGeneration }: ProjectState,
  chooser: ExportDestinationChooser,
  around: ExportSurroundings,
): Promise<ExportServiceResult> {
  const { repo, userDataPath, exportProjectBundleWithChooser } = around;
  // Rejects the promise, unlike missing assets, which are answered with a failure result.
  if (!exportProjectBundleWithChooser) throw new Error("This build can't write project bundles");
  let assets: ProjectBundleAsset[];
  // Loaded before the dialog can open, so nobody picks a destination for a bundle that can't be
  // filled.
  try {
    assets = await loadBundleAssets({ repo, projectId, snapshot, userDataPath });
  } catch (error) {
    reportTrustedExportError("project-bundle-assets", error);
    // The full error goes to the report. The page gets a fixed message and, when the error lists
    // them, the ids of the missing assets.
    const { missingAssetIds = undefined } = error instanceof ExportServiceError ? error.details : {};
    return {
      status: "failure",
      kind: "project_bundle",
      code: "asset_failed",
      message: "One or more project assets are unavailable for bundle export",
      ...(missingAssetIds && { missingAssetIds: [...missingAssetIds] }),
    };
  }
  // The request's name goes before the snapshot's. The service gets it unchanged; only the
  // dialog's suggestion is cleaned and given the ending.
  const name = projectName ?? snapshot.project.name;
  const chooseDestination = () =>
    chooser.chooseFile({
      title: "Export project bundle",
      defaultFileName: withProjectBundleExtension(plainName(name, UNNAMED_PROJECT)),
      filters: [{ name: PROJECT_BUNDLE_FILTER_NAME, extensions: PROJECT_BUNDLE_SAVE_EXTENSIONS }],
    });
  return exportProjectBundleWithChooser(
    { ...bound, snapshot, snapshotWorkingGeneration, assets, projectName: name, chooseDestination },
    revisionSource(around),
  );
}

/**
 * Asks the repository at each call, as a generation remembered from the start would hide a later
 * change.
 */
const revisionSource = ({ repo }: ExportSurroundings): RevisionSource => ({
  getAuthoritativeWorkingGeneration: (projectId) => getAuthoritativeWorkingGeneration(repo, projectId),
});

/** No dialog offers a name with two dots in a row, which a title like "Wait..." has. */
function plainName(title: string | undefined, fallback: string): string {
  // The dots are joined after sanitizing, so what that step leaves is covered as well: "Wait...
  // what" becomes "Wait. what".
  return sanitizeExportDisplayName(title, fallback).replaceAll(/\.{2,}/g, ".");
}
