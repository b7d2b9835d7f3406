// The list of messages as a person sees and uses it, in the real browser.
import { stopClock } from "@corvane/page/testing";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openTranscriptPage, type TranscriptPage } from "./testing/openTranscriptPage.ts";

/**
 * One page serves all tests in turn, so whatever a test leaves behind, such as a route, an open
 * editor or a logged error, is met by the next one.
 */
let opened: TranscriptPage;
beforeAll(async () => {
  opened = await openTranscriptPage();
});
// Stays undefined if the page couldn't be opened. Without the question mark a second error would
// then cover the first.
afterAll(() => opened?.close());

const message = (id: string, role: string, ...parts: object[]) => ({ id, role, parts });
const text = (value: string) => ({ type: "text", text: value });

it("fetches no picture and opens links outside", async () => {
  const { page, show, calls, fetched } = opened;
  // Four things at once: a picture with an address, a link to the outside, a link within the site
  // and raw HTML. Only the second may become a link; of the others the words remain, and the tag
  // is shown as typed.
  const words = "![a chart](https://evil.example/p.png?notes=C4) [site](https://good.example/) [in](/x) <img src=x>";
  await show({ messages: [message("a", "assistant", text(words), text("$\\includegraphics{https://evil.example}$"))] });
  await page.getByText("a chart site in <img src=x>").waitFor();
  expect(await page.getByRole("link").allTextContents()).toEqual(["site"]);
  await page.getByRole("link", { name: "site" }).click();
  // The click is handed on as an "open" call with the address, and the page itself stays where it
  // is.
  expect(await calls()).toContainEqual(["open", "https://good.example/"]);
  expect(fetched).toEqual([]);
  expect(await page.locator("img").count()).toBe(0);
});

it("shows plainly what can't be drawn, and goes on with the rest", async () => {
  const { page, show, errors } = opened;
  // 1500 marks in one line are far beyond the 24 levels that isNestedTooDeep lets through.
  const nested = `${"- ".repeat(1500)}deep`;
  const table = "| a |\n| - |\n| b |";
  // Blank lines part the list, the quote and the table, so splitMarkdown gives three pieces. The
  // table can be drawn although the two before it can't.
  await show({ messages: [message("a", "assistant", text(`${nested}\n\n${"> ".repeat(1500)}quote\n\n${table}`))] });
  await page.getByText(nested).waitFor();
  expect(await page.getByRole("cell").allTextContents()).toEqual(["b"]);
  expect(errors).toEqual([]);

  // Built inside the page, since a getter that throws wouldn't survive being passed as an
  // argument. Reading the call's input breaks the drawing of the first message, and the second has
  // only the text.
  await page.evaluate(`(() => {
    const call = { type: "tool-edit_tracks", get input() { throw new Error("Broken") } };
    const parts = [{ type: "text", text: "What is left" }, call];
    probe.show({ messages: [{ id: "b", role: "assistant", parts }, { id: "u", role: "user", parts: parts.slice(0, 1) }] });
  })()`);
  // One from the broken message, whose text must remain, and one from the message after it.
  await expect.poll(() => page.getByText("What is left").count()).toBe(2);
  // The failure was wanted. The list is emptied in place because it is shared, and a later test
  // expects it to be empty.
  errors.length = 0;
});

it("breaks no word of a table beside a long name, and no value before its unit", async () => {
  const { page, show } = opened;
  // The name runs to more than 240 characters and takes all the width it can get, which presses
  // the short column together.
  const table = `| Track | Level |\n| - | - |\n| ${"Violins and violas, divisi ".repeat(9)} | **−3.0 dB** |`;
  await show({ messages: [message("a", "assistant", text(table))] });
  // Both headings and the level, three cells in all. The cell with the long name is left out, as
  // it may wrap.
  const lineCounts = await page.locator("th, td:last-child").evaluateAll((cells) =>
    cells.map((cell) => {
      // A range gives a rectangle for each line its text runs over, so the number of different
      // tops is the number of lines. "−3.0 dB" stays at one because its space has become a
      // non-breaking one.
      const words = document.createRange();
      words.selectNodeContents(cell.querySelector("strong") ?? cell);
      return new Set([...words.getClientRects()].map(({ top }) => top)).size;
    }),
  );
  expect(lineCounts).toEqual([1, 1, 1]);
});

it("sets the parts of a formula in sizes of their own", async () => {
  const { page, show } = opened;
  await show({ messages: [message("a", "assistant", text("It is $\\frac{440}{x^9}$ Hz"))] });
  const widths = await page.locator(".katex-html").evaluate((formula) =>
    ["x", "9"].map((wanted) => {
      // Spans lie in each other and several have the same text. The last in document order is the
      // innermost, whose font size is the one the character is really drawn in.
      const part = [...formula.querySelectorAll("span")].findLast(({ textContent }) => textContent === wanted);
      return Number.parseFloat(getComputedStyle(part!).fontSize);
    }),
  );
  // These are font sizes in pixels: the exponent 9 must be smaller than its base x.
  expect(widths[1]).toBeLessThan(widths[0]!);
});

it("sets large text on lines that are high enough for it", async () => {
  const { page, show } = opened;
  const parts = [text("One line\n\n1. A list")];
  await show({ messages: [message("u", "user", ...parts), message("a", "assistant", ...parts)] });
  const ratios = await page.getByText("One line").evaluateAll((lines) => {
    // Set, measured and removed within one synchronous call, so that no other test meets the
    // larger size. Reading the computed style makes the browser apply it at once.
    document.documentElement.style.setProperty("--ravo-font-size-chat", "20px");
    const found = lines.map((line) => {
      const { fontSize, lineHeight } = getComputedStyle(line);
      return Number.parseFloat(lineHeight) / Number.parseFloat(fontSize);
    });
    document.documentElement.style.removeProperty("--ravo-font-size-chat");
    return found;
  });
  // Without this an empty list would pass, as Math.min() of nothing is Infinity.
  expect(ratios).toHaveLength(2);
  // At 20 px a line has to be higher than 26 px. A line height fixed in pixels for a smaller font
  // would fail here.
  expect(Math.min(...ratios)).toBeGreaterThan(1.3);
});

it("keeps one place for a call, from the approval to the result", async () => {
  const { page, show, calls } = opened;
  // The toolCallId stays the same in every step below. It ties the request for approval, the
  // running call and the result to one place.
  const call = { type: "tool-edit_tracks", toolCallId: "call", state: "input-available", input: {} };
  await page.evaluate(
    ([messages]) => {
      const classification = { kind: "track_delete", summary: "Delete 1 track?", details: ["Delete track x"] };
      const request = { stepId: "call", payloadFingerprint: "print", classification };
      // The Map is made in the page and only the messages are passed in. Its key is the
      // toolCallId, by which the call finds its request.
      (globalThis as never as { probe: { show(change: object): void } }).probe.show({
        messages,
        destructiveConfirmationsByToolCallId: new Map([["call", request]]),
      });
    },
    [[message("a", "assistant", call)]],
  );
  await page.getByRole("button", { name: "Approve" }).click();
  // The fingerprint goes back with the approval, so it is tied to the change that was shown and
  // not just to the call.
  expect(await calls()).toContainEqual(["approve", "call", "print"]);
  // Now a request exists, but under another key. This call has to wait and may not offer buttons
  // for a change that isn't its own.
  await page.evaluate("probe.show({ destructiveConfirmationsByToolCallId: new Map([['of another chat', {}]]) })");
  await page.getByText("Waiting until you approve or reject another change").first().waitFor();
  await page.evaluate("probe.show({ destructiveConfirmationsByToolCallId: new Map() })");
  await page.getByText("Editing tracks").first().waitFor();
  // The question must not stay beside the running call once it has been answered.
  expect(await page.getByText("Delete 1 track?").count()).toBe(0);
  await show({ messages: [message("a", "assistant", { ...call, state: "output-error", errorText: "Cancelled" })] });
  await page.getByRole("button", { name: "Edit tracks failed" }).click();
  await page.getByText("Couldn't edit the tracks").waitFor();
});

it("says in full why an answer has failed, and tries again from where it stopped", async () => {
  const { page, show, calls } = opened;
  const why = "The response stream was interrupted. Please retry.";
  // An error that came as a message of its own. Its "Please retry." doesn't appear below, as the
  // button says the same.
  const failure = { ...message("e", "assistant", text(why)), metadata: { isEphemeralError: true, endsTurn: true } };
  const asked = message("u", "user", text("A waltz"));
  const edit = { type: "tool-edit_project", toolCallId: "call", state: "output-available", input: {} };
  const output = { status: "success", data: {} };
  // The reply holds only a step start, so nothing was edited. The text may say that the project is
  // unchanged, and trying again sends the prompt anew under its old id.
  await show({ messages: [asked, message("a", "assistant", { type: "step-start" }), failure] });
  await page.getByText("The response stream was interrupted. Your project is unchanged.").waitFor();
  await page.getByRole("button", { name: "Try again" }).click();
  expect(await calls()).toContainEqual(["send", "A waltz", expect.objectContaining({ messageId: "u" })]);
  // Here an edit has already succeeded. Sending the prompt again could do it twice, so the button
  // sends "Go on" instead.
  await show({ messages: [asked, message("a", "assistant", { ...edit, output }), failure] });
  await page.getByText("What was already edited stays as it is.", { exact: false }).waitFor();
  await page.getByRole("button", { name: "Try again" }).click();
  expect(await calls()).toContainEqual(["send", "Go on"]);

  // From here on the failure lies in the metadata of a stored message with a later prompt after
  // it, so it is shown as an earlier error.
  const brokenOff = { ...message("a", "assistant", text("A waltz is")), metadata: { failure: { text: why } } };
  await show({ messages: [asked, brokenOff, message("v", "user", text("And a tango?"))] });
  await page.getByTestId("earlier-run-error").getByText("The response was interrupted").waitFor();
  // Refused at once, a reply has begun and says nothing.
  const empty = { ...message("a", "assistant", { type: "step-start" }), metadata: { failure: { text: "Overloaded" } } };
  await show({ messages: [asked, empty, message("v", "user", text("And a tango?"))] });
  await page.getByTestId("earlier-run-error").getByText("Overloaded").waitFor();
  // No reply exists at all, so the prompt itself carries the failure.
  const unanswered = { ...asked, metadata: { failure: { text: "Rate limited by the provider" } } };
  await show({ messages: [unanswered, message("v", "user", text("And a tango?"))] });
  await page.getByTestId("earlier-run-error").getByText("The model is rate limited").waitFor();

  const noKey = { ...message("e", "assistant", text("Enter a key in Settings, Models.")) };
  // The code and not the text decides the headline. Trying again is offered beside the settings,
  // for when a key has been entered.
  await show({ messages: [asked, { ...noKey, metadata: { ...failure.metadata, errorCode: "BYOK_AUTH_FAILED" } }] });
  await page.getByText("The agent needs a model").waitFor();
  await page.getByRole("button", { name: "Open settings" }).waitFor();
  await page.getByRole("button", { name: "Try again" }).waitFor();
});

it("asks once more for messages that couldn't be loaded", async () => {
  const { page, show, calls } = opened;
  const metadata = { isEphemeralError: true, errorCode: "CHAT_NOT_LOADED" };
  await show({ messages: [{ ...message("e", "assistant", text("Failed to load. Please retry.")), metadata }] });
  await page.getByRole("button", { name: "Try again" }).click();
  // Only the last call counts: there is no prompt to send again, so the messages must be asked for
  // once more.
  expect((await calls()).at(-1)?.[0]).toBe("load");
});

it("no longer says that another device may be at work when nothing has come from there for long", async () => {
  const { page, show } = opened;
  const time = (minutesAgo: number) => new Date(Date.now() - minutesAgo * 60_000).toISOString();
  // Read by the route each time it answers, so a new value here changes what the next request
  // gets. The route stays on the page after this test.
  let updatedAt = time(1);
  await page.route("**/service/**", (route) => {
    const chat = { id: "chat", userId: "me", projectId: "song", title: "Waltz", metadata: {}, createdAt: time(60) };
    return route.fulfill({ json: { ...chat, updatedAt } });
  });
  const asked = { ...message("u", "user", text("A waltz")), metadata: { isHistorical: true } };
  await show({ messages: [asked] });
  await page.getByText("The agent may still be at work on this on another device.").waitFor();
  // After 1 minute of silence the agent may still be at work, after 11 it is no longer claimed.
  // The limit lies somewhere between.
  updatedAt = time(11);
  await show({ messages: [asked] });
  await page.getByText("Nothing more has come of this.", { exact: false }).waitFor();
});

it("folds a long message, and edits it on a click", async () => {
  const { page, show, calls } = opened;
  // About a thousand characters, enough to be folded. The click on the toggle fails if more than
  // one is found, so it also shows that "Short" has none.
  const long = "Make it breathe. ".repeat(60).trim();
  const messages = [message("u", "user", text(long)), message("v", "user", text("Short"))];
  await show({ messages });
  const toggle = page.getByTestId("historical-user-message-toggle");
  await toggle.click();
  expect(await toggle.allTextContents()).toEqual(["Show less"]);
  await page.getByRole("button", { name: "Edit message" }).last().click();
  const editor = page.getByRole("textbox", { name: "Edit historical message" });
  // Typed without a click into the field: the editor must take the focus by itself, with the caret
  // behind "Short".
  await page.keyboard.type(" and sweet");
  // Other messages take the editor off the page. The draft has to come back with its own message.
  await show({ messages: [message("w", "user", text("Another chat"))] });
  await page.getByText("Another chat").waitFor();
  await show({ messages });
  expect(await editor.inputValue()).toBe("Short and sweet");
  // A reload clears everything held in memory, so the draft must be stored outside it. Only the
  // editor has to be opened again.
  await page.reload();
  await show({ messages });
  await page.getByRole("button", { name: "Edit message" }).last().click();
  expect(await editor.inputValue()).toBe("Short and sweet");
  await page.getByRole("button", { name: "Send" }).click();
  expect(await calls()).toContainEqual(["submit", "v", "Short and sweet"]);
  // Canceling throws the draft away, so the next opening starts from the message's own text again.
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByRole("button", { name: "Edit message" }).last().click();
  expect(await editor.inputValue()).toBe("Short");
  await page.getByRole("button", { name: "Cancel" }).click();
});

it("draws of a long chat only what is near the view, and keeps the end in view", async () => {
  const { page, show, errors } = opened;
  // Even numbers are prompts and odd ones replies, so m1000 is a prompt in the middle.
  const messages = Array.from({ length: 2000 }, (_, index) =>
    message(`m${index}`, index % 2 ? "assistant" : "user", text(`Message ${index}`)),
  );
  await show({ messages });
  await page.getByText("Message 1999", { exact: true }).waitFor();
  const drawn = page.locator("[data-chat-message-role]");
  // The limits here and below are loose and grow as more of the list has been visited. What
  // matters is that they stay far under 2000.
  expect(await drawn.count()).toBeLessThan(150);
  // How far the view is from the end. Less than 2 rather than 0, as scroll positions can be
  // fractions of a pixel.
  const rest = "(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)";
  await expect.poll(() => page.evaluate(`${rest}(document.querySelector("[data-chat-message-list]"))`)).toBeLessThan(2);
  await page.evaluate("document.querySelector('[data-chat-message-list]').scrollTop = 0");
  await page.getByText("Message 0", { exact: true }).waitFor();
  expect(await drawn.count()).toBeLessThan(300);
  await page.evaluate("probe.scrollToChatMessage('m1000')");
  // If the message isn't drawn yet, this is NaN, which is never less than 40, so the poll goes on
  // until it is there.
  const distance = "Math.abs(document.querySelector('[data-message-id=m1000]')?.getBoundingClientRect().top - 380)";
  await expect.poll(() => page.evaluate(distance)).toBeLessThan(40);
  expect(await drawn.count()).toBeLessThan(400);
  // At once for who wants nothing to move.
  await page.emulateMedia({ reducedMotion: "reduce" });
  // Moves 150 px away first, since the message is already in place and a jump that did nothing
  // would pass. The distance is read in the same call, which leaves no time for an animation.
  const goBack =
    "document.querySelector('[data-chat-message-list]').scrollTop -= 150; probe.scrollToChatMessage('m1000');";
  expect(await page.evaluate(`${goBack} ${distance}`)).toBeLessThan(40);
  await page.emulateMedia({ reducedMotion: null });
  expect(errors).toEqual([]);
});

it("keeps what was asked above a reply of many pages", async () => {
  const { page, show } = opened;
  const reply = "And so on. ".repeat(1000);
  await show({ messages: [message("u", "user", text("Tell me all")), message("a", "assistant", text(reply))] });
  await page.getByText("Tell me all").waitFor();
  // The reply is much higher than the window and the list stands at its end, yet the prompt has to
  // be within 60 px of the top.
  await expect
    .poll(() => page.getByText("Tell me all").evaluate((element) => element.getBoundingClientRect().top))
    .toBeLessThan(60);
});

it("says that the agent works once its reply stands still", async () => {
  const { page, show } = opened;
  const ask = message("u", "user", text("Go"));
  const grid = page.locator(".pixel-grid");
  await show({ messages: [ask], isAssistantBusy: true });
  await grid.waitFor();
  // Stopped before the reply comes, so the pause can't pass by itself while the test makes sure
  // that the grid is gone.
  await stopClock(page);
  // Doesn't name isAssistantBusy, which must stay true from before for the grid to return.
  await show({ messages: [ask, message("a", "assistant", text("Well"))] });
  await expect.poll(() => grid.count()).toBe(0);
  await page.clock.runFor(1000);
  await grid.waitFor();
  await page.clock.resume();
  await page.context().setOffline(true);
  await page.getByText("Reconnecting").first().waitFor();
  await page.context().setOffline(false);
  // Looked at once, without waiting: the connection is back, but no more of the reply has come.
  // Only the longer text below ends the notice.
  expect(await page.getByText("Reconnecting").count()).toBeGreaterThan(0);
  await show({ messages: [ask, message("a", "assistant", text("Well, yes"))] });
  await page.getByText("Reconnecting").first().waitFor({ state: "detached" });
  await show({ isAssistantBusy: false });
});
