/*
 * Checks which editor gets the keys while the piano roll has the focus, over three tracks: one
 * with a clip, one with a sound, and one that is unknown to the lists and so counts as empty.
 */
import { expect, it } from "vitest";
import { editorForKeys } from "./editorForKeys.ts";

const lists = { clipsByTrack: new Map(["full", "sung"].map((id) => [id, ["clip"]])) } as never;
const entities = { tracks: new Map([["sung", { trackKind: "audio" }]]) } as never;
const inPanel = (trackId: string, activeClipId: string | null, clipViewVisible = true) =>
  editorForKeys(
    "piano-roll",
    { trackId, activeClipId, lists, entities },
    { clipViewVisible, detailPanelVisible: true },
  );

it("gives the keys to the arrangement while no clip is open, unless the first notes make one", () => {
  // With no clip active, "full" has one to choose, so the arrangement gets the keys; "empty" has
  // none, so they stay with the piano roll.
  expect([inPanel("full", null), inPanel("full", "clip"), inPanel("empty", null)]).toEqual([
    "arrangement",
    "piano-roll",
    "piano-roll",
  ]);
});

it("gives it those for a sound, and all while no notes are shown", () => {
  expect([inPanel("sung", "clip"), inPanel("full", "clip", false)]).toEqual(["arrangement", "arrangement"]);
});
