/*
 * Feeds `isStuck` conversations made of repeated tool calls and checks the counts at which a turn
 * must end. Each row gives a function that returns one round's calls, the number of rounds and the
 * expected verdict; the round's number makes calls differ where a row needs that.
 */
import { expect, it } from "vitest";
import type { ChatMessage } from "../chatMessage.ts";
import { isStuck } from "./repeatedFailures.ts";

const FAILS = { type: "tool-inspect_audio", input: { target: "master" }, output: { status: "failure", error: "No" } };
const LOOKS = { type: "tool-inspect_project", input: {}, output: { status: "success" } };
const edits = (tempo: number) => ({
  type: "tool-edit_project",
  input: { updates: { tempo } },
  output: { status: "success" },
});
const clip = { trackName: "Bass", clipName: "Verse" };
/**
 * Only `baseSnapshot` changes from round to round, and the comparison drops that key, so these
 * count as one failure repeated.
 */
const failsAnew = (time: number) => ({
  type: "tool-transform_midi",
  input: { ...clip, baseSnapshot: `mbs1.${time}`, operations: [] },
  output: FAILS.output,
});
const renames = (expectedVersion: number) => ({
  type: "tool-edit_arrangement",
  input: { operations: [{ op: "rename", ...clip, expectedVersion, name: "Verse" }] },
  output: { status: "success" },
});

// An edit not made before restarts the count. Of 21 equal edits the first is new, which leaves 20
// and just reaches the limit for repeated calls.
it.each([
  ["has tried the same again and again", () => [FAILS], 5, true],
  ["has looked at other things between", () => [LOOKS, FAILS], 5, true],
  ["does nothing but look at the same thing", () => [LOOKS], 20, true],
  ["has looked at the same thing for a while", () => [LOOKS], 19, false],
  ["makes the same edit without end", () => [edits(90)], 21, true],
  ["has tried it less often", () => [FAILS], 4, false],
  ["gets on with the song between", (time: number) => [edits(90 + time), FAILS], 9, false],
  ["makes the same edit between, too", () => [edits(90), FAILS], 5, true],
  ["makes the same edit between of what it has read anew", (time: number) => [renames(time), FAILS], 5, true],
  ["reads the clip anew before each try", (time: number) => [LOOKS, failsAnew(time)], 5, true],
])("ends the turn of an agent only when it is stuck: one that %s", (_, callsAt, times, expected) => {
  const calls = Array.from({ length: times }, (_, time) => callsAt(time)).flat();
  // Limits count answers, not calls, so every call gets a step of its own.
  const parts = calls.flatMap((call) => [{ type: "step-start" }, call]);
  const messages = [
    { role: "user", parts: [] },
    { role: "assistant", parts },
  ];
  expect(isStuck(messages as unknown as ChatMessage[])).toBe(expected);
});
