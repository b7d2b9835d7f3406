/*
 * Fixes the wording that users and the model get for errors, and how kinds of errors are told
 * apart. Most cases are tables of input and expected text, run through the functions for cleaning,
 * describing and hinting. The last test covers the classification that those texts rest on.
 */
import { withRetryHint } from "@corvane/agent-contracts";
import { AgentApiError, describeApiError } from "@corvane/page/api";
import { describe, expect, it } from "vitest";
import { chatErrorUserMessage } from "./chatErrorUserMessage.ts";
import { chatErrorCode, isAbortError, isAbortLikeError, isNetworkError } from "./errorKinds.ts";
import { cleanErrorTextForDisplay, cleanToolErrorText, describeChatApiError } from "./errorTexts.ts";

const PREFIX = "API request failed (422): ";

describe("what a user reads of an error", () => {
  // With the prefix, an unreadable rest leaves the status standing; without it, the general text
  // appears. Being too long counts as unreadable, and a prefix with nothing after it gives an
  // empty text.
  it.each([
    [`${PREFIX}Name is taken`, "Name is taken"],
    [`${PREFIX}{"error":"x"}`, "API request failed (422)"],
    ['It has "tracks": 4 in it', "Something went wrong"],
    ["a".repeat(300), "Something went wrong"],
    [PREFIX, ""],
  ])("%.40s", (text, shown) => expect(cleanErrorTextForDisplay(text)).toBe(shown));

  // The same 300 characters that the table above replaces for display pass whole here.
  it("may be long for the model", () => expect(cleanToolErrorText("a".repeat(300))).toHaveLength(300));

  // The same 409 reads differently in a tool and in a chat, so the context matters as much as the
  // status. A 401 gives the session text in a tool as well.
  it.each([
    [409, "stale", "tool", "API request failed (409)"],
    [409, "stale", "chat", "The project changed while this request was running. Please retry."],
    [404, "gone", "preview", "Track not found"],
    [undefined, "Version mismatch", "preview", "Edit could not be applied because the clip changed. Please retry."],
    [401, "no", "tool", "Session expired. Please sign in again and retry."],
    [500, "", "tool", "API request failed (500)"],
  ] as const)("%s %s in a %s", (status, message, context, text) =>
    expect(describeChatApiError(new AgentApiError(message, { status }), context)).toBe(text),
  );

  // A text that already speaks of trying again is left alone, and a blank one becomes the bare
  // hint.
  it.each([
    ["Busy", "Busy. Please retry."],
    ["Is it running?", "Is it running? Please retry."],
    ["Try again later", "Try again later"],
    [" ", "Please retry."],
  ])("hints that another try is worth it: %s", (text, hinted) => expect(withRetryHint(text)).toBe(hinted));

  // The lower-case code still finds its case, because chatErrorCode gives codes in capitals. The
  // last row has no code at all: the name GatewayError has to lead to the branch for internal
  // errors, where "upstream service" is unfit to show.
  it.each([
    [{ status: 429, message: "" }, "The selected model is rate limited right now. Please retry."],
    [{ message: "Failed to fetch" }, "Unable to reach Corvane right now. Check your connection and retry."],
    [{ status: 503, message: "" }, "Corvane is temporarily unavailable. Please retry."],
    [{ status: 502, message: "<html><h1>Bad gateway</h1></html>" }, "Something went wrong on our side. Please retry."],
    [{ code: "byok_auth_failed", message: "Key refused" }, "Key refused"],
    [{ name: "GatewayError", message: "upstream service" }, "Unable to complete this request right now. Please retry."],
  ])("says why a turn failed: %j", (error, text) => expect(chatErrorUserMessage(error)).toBe(text));
});

it("tells kinds of errors apart by what is certain", () => {
  // A status means that a server has answered, so the wording of the message doesn't make it a
  // network error.
  expect(isNetworkError({ status: 500, message: "fetch failed" })).toBe(false);
  // The error's own code wins over what its name suggests.
  expect(chatErrorCode({ name: "GatewayRateLimitError", code: "x" })).toBe("X");
  expect(chatErrorCode(describeApiError(new Error('{"code":"context_window_exceeded"}')))).toBe(
    "CONTEXT_WINDOW_EXCEEDED",
  );
  // The word "canceled" in a message is enough to be abort-like, but not to be an abort.
  const refused = new Error("Your plan was canceled");
  expect([isAbortLikeError(refused), isAbortError(refused)]).toEqual([true, false]);
  expect(isAbortError(AbortSignal.abort().reason)).toBe(true);
});
