import { expect, it } from "vitest";
import { TOOL_INPUT_REPAIRS } from "./offeredTools.ts";

it("reads what a model has sent as text in place of an object", () => {
  const mix = { target: { kind: "mix" } };
  expect(TOOL_INPUT_REPAIRS.inspect_audio!({ target: JSON.stringify(mix.target) })).toEqual(mix);
  const mute = { operations: [{ op: "update", trackName: "Drums", muted: true }] };
  for (const input of [mute, JSON.stringify(mute)]) expect(TOOL_INPUT_REPAIRS.edit_tracks!(input)).toEqual(mute);
  expect(TOOL_INPUT_REPAIRS.edit_tracks!("mute the drums")).toBe("mute the drums");
});
