import type { ProjectToolPort } from "../../ports/projectToolPort.ts";

/** Undefined as well when the project has just been left: the sound is in it all the same. */
export function trackNameOf(port: ProjectToolPort, trackId: string): string | undefined {
  try {
    return port.getSnapshot().entities.tracks.get(trackId)?.name;
  } catch {
    return undefined;
  }
}
