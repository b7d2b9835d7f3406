/*
 * Checks how a prompt is made ready for stricter models: in the first test user and assistant must
 * alternate, in the second each tool call must keep sharing its id with its result after
 * shortening. Small builders make the messages, and one call and one result serve both tests.
 */
import { expect, it } from "vitest";
import { takingTurns, withShortCallIds } from "./takingTurns.ts";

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
  // Ten messages become eleven: "a" and the second tool result each get an assistant message
  // before the next question, while "d" and "e" melt into one.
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

it("calls each call by nine letters and digits, and its result by the same", () => {
  const long = "call-550e8400-e29b-41d4";
  const sent = withShortCallIds([
    { role: "assistant", content: [{ ...call, toolCallId: long }, call] },
    { role: "tool", content: [{ ...result, toolCallId: long }, result] },
  ]);
  const ids = JSON.stringify(sent).match(/(?<="toolCallId":")[a-z0-9]{9}(?=")/g)!;
  // Four ids of two kinds: those of the two calls come first, and their results must repeat them
  // in the same order.
  expect([ids.length, new Set(ids).size, ids.slice(0, 2)]).toEqual([4, 2, ids.slice(2)]);
});
