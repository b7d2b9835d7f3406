/*
 * Turns whatever an import has thrown into the failure that the user gets. Code that finds a fault
 * in a bundle throws an error with a code, and each code has its fixed public text. Other errors
 * count as import_failed.
 */
import type { ProjectFileImportFailure } from "@corvane/agent";
import { whyNotRead, whyNotStored } from "../localProject/storageFaults.ts";

type ImportFailureCode = ProjectFileImportFailure["code"];

/** The message is for the log; the user reads the one of the code. */
export class ProjectBundleImportError extends Error {
  override readonly name = "ProjectBundleImportError";
  /**
   * import_failed is only for errors of other classes, so whoever throws this one has to name a
   * kind of fault.
   */
  readonly code: Exclude<ImportFailureCode, "import_failed">;

  constructor(message: string, code: ProjectBundleImportError["code"] = "invalid_bundle", cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

const PUBLIC_MESSAGES: Readonly<Record<ImportFailureCode, string>> = {
  invalid_bundle: "This file is not a valid Corvane project bundle.",
  unsupported_version:
    "This project bundle was made by a newer version of Corvane Studio. Update Studio and try again.",
  asset_failed: "An audio file in this project bundle is damaged or incomplete.",
  import_failed: "The project bundle could not be imported.",
};

export function projectBundleImportFailure(error: unknown): ProjectFileImportFailure {
  const code = error instanceof ProjectBundleImportError ? error.code : "import_failed";
  // A reason from the storage replaces the text but not the code, and one for not storing goes
  // before one for not reading.
  const reason = whyNotStored(error) ?? whyNotRead(error);
  return {
    status: "failure",
    code,
    message: reason ? `The project bundle could not be imported: ${reason}` : PUBLIC_MESSAGES[code],
  };
}
