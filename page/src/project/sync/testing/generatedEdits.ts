/*
 * Draws random edit wishes and turns each one into a concrete project operation. A wish carries no
 * ids, just a kind and two small numbers, so a whole series can be drawn before the project
 * exists. `makeEdit` resolves it against the tracks and clips of the snapshot it is given, so the
 * same wish can hit another clip, or nothing, depending on what came before.
 */
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import * as fc from "fast-check";

/** An edit of whatever the project holds by then. */
export interface EditWish {
  readonly kind:
    | "add track"
    | "rename track"
    | "delete track"
    | "add clip"
    | "write notes"
    | "move clip"
    | "resize clip"
    | "split clip"
    | "delete clip"
    | "set tempo";
  /** Chooses the track or clip, and the place. */
  readonly pick: number;
  /**
   * From 0 to 7; it becomes the tempo (80 to 87), the note, the length or the start beat,
   * depending on the kind.
   */
  readonly value: number;
}

export const editWishes: fc.Arbitrary<EditWish> = fc.record({
  kind: fc.oneof(
    { weight: 4, arbitrary: fc.constantFrom("add track", "rename track", "add clip", "write notes", "set tempo") },
    { weight: 1, arbitrary: fc.constantFrom("move clip", "delete clip", "delete track") },
    { weight: 2, arbitrary: fc.constantFrom("resize clip", "split clip") },
  ),
  pick: fc.nat(20),
  value: fc.nat(7),
}) as fc.Arbitrary<EditWish>;

/** Null when the project has nothing of the kind. */
export function makeEdit(
  { tracks, clips }: EngineProjectSnapshot,
  { kind, pick, value }: EditWish,
): ProjectOperation | null {
  const id = crypto.randomUUID();
  // Sometimes both studios choose the same name or place.
  const number = pick * 8 + value;
  // The remainder keeps any pick within the list: pick 20 with 3 tracks gives index 2. An empty
  // list gives no track, and the kinds that need one then make no operation.
  const track = tracks[pick % tracks.length];
  const clip = clips[pick % clips.length];
  switch (kind) {
    case "add track":
      return { type: "track.create", track: { id, name: `Track ${number}` } };
    case "set tempo":
      return { type: "project.update", updates: { tempo: 80 + value } };
    case "rename track":
      return track && { type: "track.update", trackId: track.id, updates: { name: `Renamed ${number}` } };
    case "delete track":
      return track && { type: "track.delete", trackId: track.id };
    case "add clip":
      return (
        track && { type: "clip.create", clip: { id, trackId: track.id, name: `Clip ${number}`, startBeat: value * 4 } }
      );
    case "write notes":
      return clip && { type: "clip.update", clipId: clip.id, patch: { ravoscript: `N: C${value} @1:1 → 1` } };
    case "move clip":
      return clip && { type: "clip.update", clipId: clip.id, patch: { startBeat: value * 4 } };
    case "resize clip":
      return clip && { type: "clip.resize", clipId: clip.id, lengthBeats: 1 + value / 2 };
    // The cut is 1 to 4.5 beats after the clip's start: value 3 on a clip at beat 8 asks for 10.5.
    // A resize asks for the same range of lengths, so a cut can also fall on or past a short
    // clip's end.
    case "split clip":
      return (
        clip && { type: "clip.split", clipId: clip.id, splitBeat: clip.startBeat + 1 + value / 2, createdClipId: id }
      );
    case "delete clip":
      return clip && { type: "clip.delete", clipId: clip.id };
  }
}
