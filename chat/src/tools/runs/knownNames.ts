import {
  type EngineProjectSnapshot,
  findTrack,
  ProjectOpError,
  resolveClipByName,
  resolveTrackByName,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { generationIfOpen } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { Knowledge } from "./knowledge.ts";

interface Answer {
  readonly runId: string;
  readonly answerId: string;
}

interface Named {
  readonly kind: "track" | "clip";
  readonly name: string;
  readonly id: string | undefined;
}

/** By run and name, the ids of the tracks and clips that the agent has worked with. */
const knownNames = new Knowledge<string>();

const keyOf = (runId: string, name: string) => `${runId}\n${name}`;

/** After a call that went well: what it named is what the agent means by that name from now on. */
export function noteNames(runId: string, input: unknown, port: ProjectToolPort): void {
  if (generationIfOpen(port) === undefined) return;
  for (const [name, { id }] of namedIn(input, buildToolProjectState(port.getSnapshot()))) {
    knownNames.edited(keyOf(runId, name), () => id);
    failedNames.delete(keyOf(runId, name));
  }
}

/** By run and name, the answer that was to give a track this name, and couldn't. */
const failedNames = new Map<string, string>();

/** After a call that failed, for whatever reason: what follows in its answer reckons with the track that it was to make. */
export function noteFailedNames({ runId, answerId }: Answer, input: unknown): void {
  if (!isRecord(input)) return;
  for (const operation of [input.operations].flat()) {
    if (!isRecord(operation) || typeof operation.trackName !== "string" || operation.clipName !== undefined) continue;
    const { op, trackName, name } = operation;
    const wanted = op === "create" ? trackName : name;
    const isKept = op === "update" && name === trackName;
    if (typeof wanted === "string" && !isKept) failedNames.set(keyOf(runId, wanted), answerId);
  }
}

/**
 * Where another device has made a track or clip of the same name meanwhile, the agent's own one has got another name: it
 * would go on with the other person's. Told once, it knows.
 */
export function refuseTakenNames({ runId, answerId }: Answer, input: unknown, port: ProjectToolPort): void {
  if (generationIfOpen(port) === undefined) return;
  const project = buildToolProjectState(port.getSnapshot());
  for (const [known, { kind, name, id }] of namedIn(input, project)) {
    const key = keyOf(runId, known);
    // What the answer wanted to do with its new track would change the one that is there.
    if (kind === "track" && id && failedNames.has(key) && failedNames.get(key) === answerId) {
      throw new ProjectOpError(
        `Nothing was done: "${name}" may be another track than you mean. A call of the same answer was to give a track this name, and failed.`,
        "NAME_COLLISION",
      );
    }
    const knownId = knownNames.get(key, answerId);
    const meant = project[`${kind}s`].find((each) => each.id === knownId);
    if (!meant || !id || meant.id === id) continue;
    knownNames.told(key, answerId, id);
    const track = "trackId" in meant && findTrack(project, meant.trackId);
    const place = track ? ` on "${track.name}"` : "";
    throw new ProjectOpError(
      `The ${kind} "${name}" that you know is called "${meant.name}"${place} now, and another ${kind} has its name. Nothing was done: name the one that you mean.`,
      "NAME_COLLISION",
    );
  }
}

/** The tracks and clips that a call names, and which ones those are now. */
function namedIn(value: unknown, project: EngineProjectSnapshot): readonly (readonly [key: string, Named])[] {
  if (Array.isArray(value)) return value.flatMap((each) => namedIn(each, project));
  if (!isRecord(value)) return [];
  const { trackName, clipName } = value;
  const found = Object.entries(value).flatMap(([field, each]) => {
    if (typeof each !== "string" || !/^trackId$|trackName$/i.test(field)) return namedIn(each, project);
    const track = resolveTrackByName(project.tracks, each);
    return [[each, { kind: "track", name: each, id: track.ok ? track.entity.id : undefined }] as const];
  });
  if (typeof clipName !== "string") return found;
  const track = resolveTrackByName(project.tracks, trackName);
  const clip = resolveClipByName(project.tracks, project.clips, { trackName, clipName });
  const named: Named = { kind: "clip", name: clipName, id: clip.ok ? clip.entity.id : undefined };
  // By the track's id: its name may go to a new track, with a clip of the same name.
  return [...found, [`${track.ok ? track.entity.id : trackName}\n${clipName}`, named]];
}
