const MESSAGE = "Tool invocation cancelled";

/** Thrown anywhere in a tool to say that nobody waits for it any more. */
export const toolCanceledError = (): Error => new Error(MESSAGE);

export const isToolCanceledError = (error: unknown): boolean => error instanceof Error && error.message === MESSAGE;

/** To be called after every wait: the user may have stopped the agent, or written something new. */
export function throwIfToolCancelled(isCurrent?: () => boolean): void {
  if (isCurrent?.() === false) throw toolCanceledError();
}

export const assertToolStillCurrent = ({ isCurrent }: { readonly isCurrent: () => boolean }): void =>
  throwIfToolCancelled(isCurrent);
