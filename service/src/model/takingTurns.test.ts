import { expect, it } from "vitest";
import { takingTurns } from "./takingTurns.ts";

const text = (text: string) => ({ type: "text", text }) as const;
const user = (...texts: string[]) => ({ role: "user" as const, content: texts.map(text) });
const agent = (...texts: string[]) => ({ role: "assistant" as const, content: texts.map(text) });
const call = { type: "tool-call", toolCallId: "1", toolName: "play", input: {} } as const;
const result = { type: "tool-result", toolCallId: "1", toolName: "play", output: { type: "json", value: 1 } } as const;

it("lets a chat go on with models that want to be spoken to by turns", () => {
  const called = { role: "assistant" as const, content: [call] };
  const played = { role: "tool" as const, content: [result] };
  // The first question got no answer, the second one half of it, and the third was followed by another one meanwhile.
  const said = [
    user("a"),
    user("b", "c"),
    agent("d"),
    agent("e"),
    user("f"),
    called,
    played,
    user("g"),
    called,
    played,
  ];
  const between = agent(expect.any(String));
  expect(takingTurns(said)).toEqual([
    user("a"),
    between,
    user("b", "c"),
    agent("d", "\n\n", "e"),
    user("f"),
    called,
    played,
    between,
    user("g"),
    called,
    played,
  ]);
});
