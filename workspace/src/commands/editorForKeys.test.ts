import { expect, it } from "vitest";
import { editorForKeys } from "./editorForKeys.ts";

it("gives the keys to the arrangement while no clip is open, unless the first notes make one", () => {
  const lists = { clipsByTrack: new Map([["full", ["clip"]]]) } as never;
  const inRoll = (trackId: string, activeClipId: string | null) =>
    editorForKeys("piano-roll", { trackId, activeClipId, lists });
  expect([inRoll("full", null), inRoll("full", "clip"), inRoll("empty", null)]).toEqual([
    "arrangement",
    "piano-roll",
    "piano-roll",
  ]);
});
