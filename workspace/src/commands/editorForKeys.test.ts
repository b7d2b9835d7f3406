import { expect, it } from "vitest";
import { editorForKeys } from "./editorForKeys.ts";

const lists = { clipsByTrack: new Map(["full", "sung"].map((id) => [id, ["clip"]])) } as never;
const entities = { tracks: new Map([["sung", { trackKind: "audio" }]]) } as never;
const inPanel = (trackId: string, activeClipId: string | null, detailPanelFocusView: "clip" | "device" = "clip") =>
  editorForKeys(
    "piano-roll",
    { trackId, activeClipId, lists, entities },
    { clipViewVisible: true, detailPanelFocusView },
  );

it("gives the keys to the arrangement while no clip is open, unless the first notes make one", () => {
  expect([inPanel("full", null), inPanel("full", "clip"), inPanel("empty", null)]).toEqual([
    "arrangement",
    "piano-roll",
    "piano-roll",
  ]);
});

it("gives it those pressed in a sound's editor, but not beside its effects: Delete would take the clip", () => {
  expect([inPanel("sung", "clip"), inPanel("sung", "clip", "device")]).toEqual(["arrangement", "piano-roll"]);
});
