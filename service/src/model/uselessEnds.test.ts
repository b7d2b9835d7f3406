/*
 * Sends the chunks of a reply, closed by a finish chunk, through failUselessEnds and looks at what
 * comes out last. Each row says how the reply ended, which failure it should be told as, and what
 * the assistant had done before in the same message.
 */
import type { UIMessage, UIMessageChunk } from "ai";
import { expect, test } from "vitest";
import { failUselessEnds } from "./uselessEnds.ts";

const text = { type: "text-delta", id: "1", delta: "I begin with the" };
const answer = { type: "text", text: "It is in A minor." };
const callOf = (toolName: string, status = "success") => ({ type: `tool-${toolName}`, output: { status } });
const call = { type: "tool-input-available", toolCallId: "1", toolName: "edit_project", input: {} };

// Order decides in the rows with earlier work: an answer before inspect_tracks counts for nothing,
// but one after inspect_clip holds, even with update_tasks behind it.
test.each([
  { said: [text], reason: "stop", failure: undefined },
  { said: [text], reason: "length", failure: "MODEL_ANSWER_CUT" },
  { said: [text], reason: "content-filter", failure: "MODEL_ANSWER_STOPPED" },
  { said: [], reason: "stop", failure: "MODEL_ANSWER_EMPTY" },
  // After its work a model may have nothing more to say.
  { said: [], reason: "stop", failure: undefined, before: [callOf("edit_tracks"), callOf("inspect_audio")] },
  { said: [], reason: "stop", failure: undefined, before: [callOf("inspect_clip"), answer, callOf("update_tasks")] },
  { said: [], reason: "stop", failure: "MODEL_ANSWER_EMPTY", before: [answer, callOf("inspect_tracks")] },
  { said: [], reason: "stop", failure: "MODEL_ANSWER_EMPTY", before: [callOf("edit_tracks", "failure")] },
  { said: [call], reason: "length", failure: undefined },
])("a reply that ends with $reason is told as $failure", async ({ said, reason, failure, before }) => {
  const asked = { id: "1", role: before ? "assistant" : "user", parts: before ?? [{ type: "text", text: "Hi" }] };
  const chunks = [...said, { type: "finish", finishReason: reason }] as UIMessageChunk[];
  let last: UIMessageChunk | undefined;
  // The failure takes the place of the finish chunk, so keeping the last chunk is enough.
  for await (const chunk of ReadableStream.from(chunks).pipeThrough(failUselessEnds([asked as UIMessage])))
    last = chunk;
  expect(last?.type === "error" ? JSON.parse(last.errorText).code : undefined).toBe(failure);
});
