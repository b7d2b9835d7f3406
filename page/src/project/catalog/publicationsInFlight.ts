/*
 * Gives access to the publication coordinator, throwing where there is none, and records by
 * project whether a publication is running.
 */
import {
  getPublicationCoordinator,
  type ProjectPublicationCoordinator,
} from "../sync/publication/publicationCoordinator.ts";
import type { ProjectAccess } from "./projectState.ts";

export function requirePublicationCoordinator(): ProjectPublicationCoordinator {
  const coordinator = getPublicationCoordinator();
  if (!coordinator) throw new Error("Desktop project publication coordinator is not available");
  return coordinator;
}

/**
 * Copies the map, so subscribers that compare references notice the change. A finished project
 * stays in it with false.
 */
export function setPublicationInFlight({ set }: ProjectAccess, projectId: string, isInFlight: boolean): void {
  set(({ projectPublicationInFlight }) => ({
    projectPublicationInFlight: new Map(projectPublicationInFlight).set(projectId, isInFlight),
  }));
}
