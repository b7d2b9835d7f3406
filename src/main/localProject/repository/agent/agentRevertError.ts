/** A revert that can't be done. Nothing was written. */
export class AgentRevertRejectedError extends Error {
  override readonly name: string = "AgentRevertRejectedError";
}
