/*
 * Pins down how a chat's last user message is found and shortened to a one-line snippet.
 */
import { expect, it } from "vitest";
import { readLastUserMessage, textSnippet } from "./lastUserMessage.ts";

const text = (value: string) => ({ type: "text", text: value });

// The limit counts UTF-16 units: 119 letters and an emoji make 121, the cut at 120 leaves half the
// emoji, and dropping that half leaves 119.
it.each([
  ["a picture between two texts", [text("Make it \n"), { type: "file" }, text("\u00a0loud ")], "Make it loud"],
  ["no text", [{ type: "file", text: "x" }, { type: "text" }, null], ""],
  ["no parts", undefined, ""],
  ["a long text", [text("x".repeat(130))], "x".repeat(120)],
  ["an emoji across the limit", [text(`${"x".repeat(119)}🎹`)], "x".repeat(119)],
])("makes one line of %s", (_what, parts, expected) => {
  expect(textSnippet(parts)).toBe(expected);
});

it("finds what the user wrote last among what the studio put in the user's place", () => {
  const user = (id: unknown, metadata?: object) => ({ id, role: "user", metadata, parts: [text(`by ${id}`)] });
  const others = [
    { id: "answer", role: "assistant" },
    user("summary", { isCompactionSummary: true }),
    user("guidance", { isSteerGuidance: true }),
    user("error", { isEphemeralError: true }),
    user(""),
    user(7),
    null,
  ];
  // A flag counts only when it is exactly `true`, so the text "no" doesn't disqualify this
  // message.
  const real = user("real", { isSteerGuidance: "no" });
  expect(readLastUserMessage([user("older"), real, ...others])).toEqual({ id: "real", snippet: "by real" });
  expect(readLastUserMessage(others)).toBeNull();
});
