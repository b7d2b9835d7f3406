import { expect, it } from "vitest";
import type { ChatMessage } from "../chatMessage.ts";
import { isStuck } from "./repeatedFailures.ts";

const FAILS = { type: "tool-inspect_audio", input: { target: "master" }, output: { status: "failure", error: "No" } };
const LOOKS = { type: "tool-inspect_project", input: {}, output: { status: "success" } };
const EDITS = { type: "tool-edit_project", input: { updates: { tempo: 90 } }, output: { status: "success" } };

it.each([
  ["has tried the same again and again", [FAILS], 5, true],
  ["has looked at other things between", [LOOKS, FAILS], 5, true],
  ["has tried it less often", [FAILS], 4, false],
  ["gets on with the song between", [EDITS, FAILS], 9, false],
])("ends the turn of an agent only when it is stuck: one that %s", (_, calls, times, expected) => {
  const parts = Array.from({ length: times }, () => calls.flatMap((call) => [{ type: "step-start" }, call])).flat();
  const messages = [
    { role: "user", parts: [] },
    { role: "assistant", parts },
  ];
  expect(isStuck(messages as unknown as ChatMessage[])).toBe(expected);
});
