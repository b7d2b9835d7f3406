const beingDeleted = new Set<string>();

/** From now on, a late answer of the store no longer makes the project the open one. */
export const markProjectDeleting = (projectId: string): void => void beingDeleted.add(projectId);
export const clearProjectDeletionMark = (projectId: string): void => void beingDeleted.delete(projectId);
export const isProjectDeleting = (projectId: string): boolean => beingDeleted.has(projectId);
