/*
 * Checks `decideTrackRewire` against one remembered song of three tracks: a sampler, a synth and
 * one without a routing. Each case changes a single thing, namely an instrument, the reassigned
 * tracks, a lost routing or the list of tracks.
 */
import { expect, it } from "vitest";
import type { EngineTrackRouting } from "../plans/index.ts";
import { buildTrackInstrumentSnapshot, decideTrackRewire } from "./trackRewire.ts";

const INSTRUMENTS = { one: "Piano", two: "Saw Wave" };
const routed = (trackId: string, isSynthetic: boolean) => ({ trackId, isSynthetic }) as EngineTrackRouting;
const song = (trackIds: readonly string[], instruments: Record<string, string> = INSTRUMENTS) => {
  const routings = [routed("one", false), routed("two", true)].filter(({ trackId }) => trackIds.includes(trackId));
  return buildTrackInstrumentSnapshot(trackIds, instruments, routings);
};

it("wires again what has changed or was lost, and no track that the engine has no room for", () => {
  const lastSnapshot = song(["two", "one", "excess"]);
  expect([...lastSnapshot.values()]).toEqual(["synth:Saw Wave", "sampler:Piano", "track"]);
  // By default the unrouted track is the one reported as lost, which must still give "skip".
  const decide = (snapshot = lastSnapshot, reassigned: readonly string[] = [], lost = "excess") =>
    decideTrackRewire({
      lastSnapshot,
      snapshot,
      reassignedTracks: new Map(reassigned.map((trackId) => [trackId, 1])),
      isTrackRouted: (trackId) => trackId !== lost,
    });
  expect(decide()).toEqual({ kind: "skip" });
  expect(decide(song(["two", "one", "excess"], { ...INSTRUMENTS, one: "Violin" }))).toMatchObject({
    trackIds: ["one"],
  });
  // "gone" isn't in the song and is dropped; the rest come out sorted.
  expect(decide(undefined, ["two", "one", "gone"])).toMatchObject({ trackIds: ["one", "two"] });
  expect(decide(undefined, [], "one")).toMatchObject({ trackIds: ["one"] });
  // "one" was removed, which calls for a sync though nothing needs wiring.
  expect(decide(song(["two", "excess"]))).toEqual({ kind: "tracks", trackIds: [] });
});
