/**
 * Errors for a change that doesn't end as accepted: its session is gone, its fate is unknown, or
 * it was refused. The last two carry the request key, and keep what they were given as their
 * cause.
 */
export class ProjectSessionChangedError extends Error {
  override readonly name = "ProjectSessionChangedError";

  constructor() {
    super("The project changed before the change landed");
  }
}

/** Nobody can say whether the store has the change. */
export class ProjectCommitUnknownError extends Error {
  override readonly name = "ProjectCommitUnknownError";
  readonly requestKey: string;

  constructor(requestKey: string, cause?: unknown) {
    super(`Could not confirm whether project change ${requestKey} was saved`, { cause });
    this.requestKey = requestKey;
  }
}

export class ProjectCommandRejectedError extends Error {
  override readonly name = "ProjectCommandRejectedError";
  readonly requestKey: string;

  constructor(requestKey: string, cause?: unknown) {
    // An Error lends its message; a cause of another kind gives the general sentence.
    super(cause instanceof Error ? cause.message : "Project change was rejected", { cause });
    this.requestKey = requestKey;
  }
}
