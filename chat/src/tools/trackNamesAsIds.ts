import { findTrack, resolveTrackByName, unwrapNameResolution, uuidSchema } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import type { ProjectToolPort } from "./ports/projectToolPort.ts";
import { buildToolProjectState } from "./toolProjectState.ts";

/**
 * The input with the ids of the tracks that it names where a tool asks for ids: tracks have both, and the id of a track
 * that the same reply creates can't be known yet. Throws a "ProjectOpError" for a name that no track has, such as one
 * that the same reply has changed.
 */
export function withTrackIds(input: unknown, port: ProjectToolPort): unknown {
  if (!namesTracks(input)) return input;
  const project = buildToolProjectState(port.getSnapshot());
  const idOf = (given: unknown, isRequired: boolean) => {
    // What was the id of a track that is gone is for the tool to tell of.
    if (typeof given !== "string" || !given.trim() || uuidSchema.safeParse(given).success) return given;
    if (findTrack(project, given)) return given;
    const named = resolveTrackByName(project.tracks, given);
    if (named.ok || isRequired) return unwrapNameResolution(named).entity.id;
    return given;
  };
  const read = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(read);
    if (!isRecord(value)) return value;
    const fields = Object.entries(value).map(([name, each]) => {
      if (name === "trackId") return [name, idOf(each, true)];
      return [name, name === "trackIds" && Array.isArray(each) ? each.map((id) => idOf(id, false)) : read(each)];
    });
    return Object.fromEntries(fields);
  };
  return read(input);
}

const namesTracks = (value: unknown): boolean =>
  isRecord(value)
    ? Object.entries(value).some(([name, each]) => name === "trackId" || name === "trackIds" || namesTracks(each))
    : Array.isArray(value) && value.some(namesTracks);
