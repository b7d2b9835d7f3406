/*
 * Scripts a model's turns for a test: it makes the track and clip, inspects the clip, then
 * replaces its text, for which the last step needs the snapshot that the inspection returned.
 */
import type { ModelCall, ModelStep } from "@corvane/chat/tools/testing";

export const call = (name: ModelCall["name"], input: object): ModelCall => ({ name, input });

/** What the agent does to make a track with one clip, whose notes last a beat each. */
export function writePart(trackName: string, clipName: string, pitches: readonly string[]): readonly ModelStep[] {
  const clip = { trackName, clipName };
  const text = pitches.map((pitch, beat) => `N: ${pitch} @${1 + Math.floor(beat / 4)}:${1 + (beat % 4)} → 1 ~90`);
  return [
    () => [
      call("edit_tracks", { operations: [{ op: "create", trackName }] }),
      call("edit_arrangement", {
        operations: [{ op: "create", ...clip, startBeat: 0, lengthBeats: pitches.length }],
      }),
    ],
    () => [call("inspect_clip", { ...clip, includeRavoscript: true })],
    ([{ data }]) => [
      call("edit_ravoscript", {
        ...clip,
        baseSnapshot: data.baseSnapshot,
        operations: [{ op: "replace_all", text: text.join("\n") }],
      }),
    ],
  ];
}
