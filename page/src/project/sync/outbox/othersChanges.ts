interface Hold {
  readonly projectId: string;
  readonly end: Promise<void>;
}

const holds = new Set<Hold>();

/**
 * Lets what other devices change wait until the answered operation is called: an export is thrown away when the project
 * changes under it, a take is played to the song as it is, and its user can't keep others from working.
 */
export function holdOthersChanges(projectId: string): () => void {
  const { promise: end, resolve } = Promise.withResolvers<void>();
  const hold = { projectId, end };
  holds.add(hold);
  return () => {
    holds.delete(hold);
    resolve();
  };
}

export const areOthersHeld = (projectId: string): boolean => [...holds].some((hold) => hold.projectId === projectId);

export async function untilOthersMayChange(projectId: string): Promise<void> {
  for (const hold of holds) if (hold.projectId === projectId) await hold.end;
}
