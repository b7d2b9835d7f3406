/*
 * Checks the tools as a model gets them: input that comes as JSON text is turned back into
 * objects, and no bound on a length or a number of items in the schemas is above 1000.
 */
import { expect, it } from "vitest";
import { ALL_TOOLS, TOOL_INPUT_REPAIRS } from "./offeredTools.ts";

it("reads what a model has sent as text in place of an object", () => {
  const mix = { target: { kind: "mix" } };
  expect(TOOL_INPUT_REPAIRS.inspect_audio!({ target: JSON.stringify(mix.target) })).toEqual(mix);
  const mute = { operations: [{ op: "update", trackName: "Drums", muted: true }] };
  for (const input of [mute, JSON.stringify(mute)]) expect(TOOL_INPUT_REPAIRS.edit_tracks!(input)).toEqual(mute);
  // Text that doesn't parse as JSON comes back unchanged.
  expect(TOOL_INPUT_REPAIRS.edit_tracks!("mute the drums")).toBe("mute the drums");
});

it("asks for no text or list so long that a model's own server refuses all tools", () => {
  const bounds = JSON.stringify(ALL_TOOLS).matchAll(/"(?:min|max)(?:Length|Items)":(\d+)/g);
  expect(Math.max(...[...bounds].map(([, bound]) => Number(bound)))).toBeLessThanOrEqual(1000);
});
