import { sessionStore } from "@corvane/page/session";
import { useEffect } from "react";
import { followPublications } from "./followPublications.ts";
import { openProjectResources, showNoProject } from "./openProjectResources.ts";

/** Holds what works behind the open project. It shows nothing. */
export function ProjectResourceManager(): null {
  const projectId = sessionStore.use.projectId();
  useEffect(followPublications, []);
  useEffect(() => (projectId ? openProjectResources(projectId) : showNoProject()), [projectId]);
  return null;
}
