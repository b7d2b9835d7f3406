import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { ProjectSession } from "../../project/core/projectSession.ts";
import { openProject } from "../../project/core/testing/openProject.ts";
import { initializationStore } from "../../session/initializationSlice.ts";

/** Puts the song into the store, and opens it as the studio does. */
export async function openSong(song: EngineProjectSnapshot): Promise<ProjectSession> {
  const session = await openProject(song);
  initializationStore.setState({ bootstrapStatus: "ready" });
  return session;
}
