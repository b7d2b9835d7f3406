import type { ExportReadinessBlocker, MediaExportFailureCode, MediaExportRecovery } from "@corvane/agent";

// The messages of these errors are for the log. What the page may know is in `exportResults.ts`.

export interface ExportedFile {
  fileName: string;
  byteLength: number;
}

export interface ExportFailureDetails {
  blockers?: readonly ExportReadinessBlocker[];
  missingAssetIds?: readonly string[];
  /** What the user is told instead of the code's sentence. */
  advice?: string;
}

/** What was to be exported can't be. */
export class ExportServiceError extends Error {
  override readonly name = "ExportServiceError";
  readonly code: MediaExportFailureCode;
  readonly details: ExportFailureDetails;

  constructor(
    message: string,
    code: MediaExportFailureCode = "write_failed",
    details: ExportFailureDetails = {},
    cause?: unknown,
  ) {
    super(message, { cause });
    this.code = code;
    this.details = details;
  }
}

/** The place that the user chose can't be written to, or not safely. */
export class ExportDestinationError extends Error {
  override readonly name: string = "ExportDestinationError";
  readonly code: "invalid_path" | "traversal" | "write_failed";

  constructor(message: string, code: ExportDestinationError["code"] = "invalid_path", cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

/** An export failed and couldn't be undone altogether. */
export class ExportTransactionRecoveryError extends ExportDestinationError {
  override readonly name = "ExportTransactionRecoveryError";
  readonly remainingFiles: readonly ExportedFile[];
  readonly preservedOriginals: MediaExportRecovery["preservedOriginals"];
  readonly destinationsLeftInPlace: readonly string[];

  constructor(
    remainingFiles: readonly ExportedFile[],
    {
      preservedOriginals = [],
      destinationsLeftInPlace = [],
      cause,
    }: Partial<MediaExportRecovery> & { cause?: unknown } = {},
  ) {
    const sentences = [
      "Export rollback was incomplete.",
      ...preservedOriginals.map(
        ({ fileName, keptAs }) => `The original ${fileName} was kept as ${keptAs} in the export folder.`,
      ),
    ];
    if (destinationsLeftInPlace.length > 0) sentences.push(`${destinationsLeftInPlace.join(", ")} was left in place.`);
    if (sentences.length === 1) sentences.push("It may require recovery.");
    super(sentences.join(" "), "write_failed", cause);
    this.remainingFiles = remainingFiles;
    this.preservedOriginals = preservedOriginals;
    this.destinationsLeftInPlace = destinationsLeftInPlace;
  }
}

/**
 * The system's own code for what went wrong, such as "ENOSPC", wherever in the chain of causes it stands. The audio host
 * and the encoder tell it in their messages.
 */
export function systemCodeOf(error: unknown): string | undefined {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const { code, errno, message } = cause as NodeJS.ErrnoException;
    if (errno !== undefined && code !== undefined) return code;
    const [, told] = /^(E[A-Z]+): /.exec(message) ?? [];
    if (told) return told;
    if (message.startsWith("ravo-encode failed (no_space)")) return "ENOSPC";
  }
  return undefined;
}

/** The one way from an export to the log. */
export function reportTrustedExportError(context: string, error: unknown): void {
  console.error(`[trusted-export:${context}]`, error);
}
