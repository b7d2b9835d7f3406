/*
 * Checks a request from the page before any work is done for it, and finds the kind that its
 * answer names. The checks stop at the first problem and return it as text. The action comes
 * first, because later checks depend on its kind and on the options it allows.
 */
import type { ExportAction, ExportKind } from "@corvane/agent";
import { decodeWorkingGeneration } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { validateExportEncodingInput } from "./exportEncoding.ts";

/**
 * The keys also serve as the list of known actions. The Record type makes the compiler ask for a
 * kind when an action is added.
 */
const KIND_BY_ACTION: Readonly<Record<ExportAction, ExportKind>> = {
  export_midi: "midi",
  export_mix: "mix",
  export_stems: "stems",
  export_project_bundle: "project_bundle",
};

export const kindForAction = (action: ExportAction): ExportKind => KIND_BY_ACTION[action];

/** The kind that a failure names. Whoever leaves the action out gets "mix", and one that we don't know has no kind. */
export function kindOfInput(input: unknown): ExportKind | undefined {
  const action = isRecord(input) ? input.action : undefined;
  if (action === undefined) return "mix";
  return isAction(action) ? kindForAction(action) : undefined;
}

/**
 * The test is for own keys, because "toString" and "constructor" are inherited by the table and
 * would pass with the in operator.
 */
const isAction = (value: unknown): value is ExportAction =>
  typeof value === "string" && Object.hasOwn(KIND_BY_ACTION, value);

/** What is wrong with the request, or nothing. */
export function validateMediaExportInput(input: unknown): string | undefined {
  if (!isRecord(input)) return "Export input is required";
  const { action, projectId, workingGeneration, requestId, clientOpId, readiness, encoding, bounce } = input;
  if (!isAction(action)) return "Unsupported export action";
  if (!isWritten(projectId)) return "projectId is required";
  if (decodeWorkingGeneration(workingGeneration) === null) return "workingGeneration is required";
  if (!isWritten(requestId)) return "requestId is required";
  if (!isWritten(clientOpId)) return "clientOpId is required";
  if (!isRecord(readiness)) return "readiness is required";
  // These three comparisons only show that the request agrees with itself. The coordinator
  // assesses the project separately afterwards.
  if (readiness.projectId !== projectId) return "readiness project binding mismatch";
  if (readiness.workingGeneration !== workingGeneration) return "readiness revision binding mismatch";
  if (readiness.kind !== kindForAction(action)) return "readiness kind binding mismatch";
  if (encoding !== undefined && (action === "export_midi" || action === "export_project_bundle")) {
    return "encoding is only valid for audio exports";
  }
  return validateExportEncodingInput(input) ?? validateBounce(action, bounce);
}

function validateBounce(action: ExportAction, bounce: unknown): string | undefined {
  if (bounce === undefined) return undefined;
  if (action !== "export_mix") return "bounce is only valid for export_mix";
  if (!isRecord(bounce)) return "bounce is invalid";
  const { trackId, trackName } = bounce;
  if (!isWritten(trackId)) return "bounce.trackId is required";
  // The name may be missing or empty, unlike the trackId. A NUL character is refused, as file
  // names can't contain it.
  const isNameValid = trackName === undefined || (typeof trackName === "string" && !trackName.includes("\0"));
  return isNameValid ? undefined : "bounce.trackName is invalid";
}

/**
 * Text of blanks alone counts as missing. The value isn't trimmed for later use: " p1 " passes and
 * keeps its blanks.
 */
export const isWritten = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
