/** A revert that can't be done. Nothing was written. */
export class AgentRevertRejectedError extends Error {
  override readonly name: string = "AgentRevertRejectedError";
}

/** What was to be taken back has left the project as it was. */
export class NothingToRevertError extends AgentRevertRejectedError {
  constructor() {
    super("There is nothing to undo: these changes left the project as it was");
  }
}
