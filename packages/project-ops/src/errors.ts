/**
 * A refusal of the operation engine. "22023" says that the operation is wrong in itself, "P0001" that it doesn't fit
 * what the project holds now; a wrong name has a code of its own.
 */
export class ProjectOpError extends Error {
  override readonly name = "ProjectOpError";
  readonly code: string;
  /** A free name to use instead. */
  declare readonly suggestion?: string;
  /** Told to the agent only: a person sees it on the screen. */
  declare readonly detail?: string;

  constructor(message: string, code: string, suggestion?: string, detail?: string) {
    super(message);
    this.code = code;
    if (suggestion !== undefined) this.suggestion = suggestion;
    if (detail !== undefined) this.detail = detail;
  }
}

export function unsupportedOperation(type: unknown): ProjectOpError {
  return new ProjectOpError(`Unsupported project operation type: ${type ?? "<null>"}`, "22023");
}
