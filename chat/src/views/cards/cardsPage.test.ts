/*
 * Drives the tool cards in a real page and checks what a user can see, press and focus. One page
 * is opened for the whole file; each test tells it what to show through `show` and `cards.tell`,
 * then works it through locators and reads sent actions from its log. Because the page and its
 * state carry over, tests use call ids of their own and put back the flags they set.
 */
import { testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type CardsPage, openCardsPage } from "./testing/openCardsPage.ts";

let cards: CardsPage;

beforeAll(async () => {
  cards = await openCardsPage(testProject(testId(1), [testTrack(1, { colorIndex: 3 })], []));
});
// The page may never have opened if beforeAll failed; the optional call keeps that first error
// from being hidden by a second one.
afterAll(() => cards?.close());
// An error in the page fails the test during which it is seen, even if all its own checks passed.
afterEach(() => expect(cards.errors).toEqual([]));

/**
 * Fields left out of a change keep their value: a later test empties `media` alone and still
 * expects its calls on screen.
 */
const show = (change: object) => cards.tell("show", change);

test("questions are answered one after the other, and the answers take their place", async () => {
  const { page } = cards;
  const choices = ["Darker", "Brighter"].map((label) => ({ id: label.toLowerCase(), label }));
  // The first question can't be skipped, and the second has no choices, so its own-answer field is
  // the sole way to answer and gets the letter A.
  const input = {
    questions: [
      { id: "mood", question: "Which mood?", allowSkip: false, choices },
      { id: "length", question: "How long?", allowSkip: false },
    ],
  };
  await show({ calls: [{ tool: "ask_question", callId: "q", state: "input-available", input }] });
  await page.getByText("Waiting for question.").waitFor();
  // Focus starts inside the chat, which lets the question take it. The third test checks the
  // opposite case.
  await page.locator(".chat-panel").focus();
  // The call id must be that of the shown call, or the card would not be the one that gets the
  // question.
  await cards.tell("ask", "run", 1, "q", input);

  const darker = page.getByRole("button", { name: "Darker" });
  // Focus moves some time after the question arrives, so it is polled and not read once.
  await expect.poll(() => darker.evaluate((button) => button === document.activeElement)).toBe(true);
  await page.getByRole("button", { name: "Next" }).click();
  const other = page.getByLabel("A. Other");
  await other.fill("8 bars");
  // Question 2 has an answer now, but question 1 was passed over with Next. Continue stays
  // disabled, and its title says which question is missing.
  const proceed = page.getByRole("button", { name: "Continue" });
  expect(await proceed.isDisabled()).toBe(true);
  expect(await proceed.getAttribute("title")).toBe("Answer or skip question 1 first.");

  await page.getByRole("button", { name: "Previous" }).click();
  await darker.click();
  // Choosing an answer moves on to question 2 by itself, without a press on Next.
  await page.getByRole("region", { name: "Question 2 of 2" }).waitFor();
  // The typed draft has to survive the trip to question 1 and back.
  expect(await other.inputValue()).toBe("8 bars");
  // Emptying the field takes the answer back, so there is nothing left to clear.
  await other.fill("");
  expect(await page.getByRole("button", { name: "Clear answer" }).count()).toBe(0);
  await other.fill("4 bars");
  // With both questions answered, Enter in the last field submits them all.
  await other.press("Enter");
  const answers = page.getByRole("region", { name: "Question answers" });
  await expect
    .poll(() => answers.locator("p").allTextContents())
    .toEqual(["You answered: Darker", "You answered: 4 bars"]);
});

test("an own answer can be typed at once, and leaves a chosen one alone", async () => {
  const { page } = cards;
  const choices = ["Darker", "Brighter"].map((label) => ({ id: label.toLowerCase(), label }));
  const input = { questions: [{ id: "mood", question: "Which mood?", allowSkip: false, choices }] };
  await show({ calls: [{ tool: "ask_question", callId: "typed", state: "input-available", input }] });
  await page.locator(".chat-panel").focus();
  await cards.tell("ask", "run", 4, "typed", input);

  const darker = page.getByRole("button", { name: "Darker" });
  await expect.poll(() => darker.evaluate((button) => button === document.activeElement)).toBe(true);
  // The keys go to the page while a choice has the focus. The text includes spaces, which would
  // press a focused button, so finding it whole in the field shows that typing was redirected from
  // the first key.
  await page.keyboard.type("heroic, but sad");
  const other = page.getByLabel("C. Other");
  expect(await other.inputValue()).toBe("heroic, but sad");

  await darker.click();
  // Stands in for an application shortcut on the window. If the key press got that far, the title
  // would change.
  await page.evaluate(() => addEventListener("keydown", () => (document.title = "A shortcut"), { once: true }));
  await page.keyboard.press("r");
  expect(await page.title()).not.toBe("A shortcut");
  // Choosing Darker emptied the typed answer, and a letter typed afterwards must neither fill the
  // field again nor undo the choice.
  expect(await other.inputValue()).toBe("");
  expect(await darker.getAttribute("aria-pressed")).toBe("true");
});

test("a question leaves the focus to who works elsewhere", async () => {
  const { page } = cards;
  const input = { questions: [{ id: "mood", question: "Which mood?", allowSkip: false }] };
  // A plain div can hold focus only with a tabIndex; -1 is enough for a call to focus().
  await page.evaluate(() => {
    const notes = document.body.appendChild(document.createElement("div"));
    notes.tabIndex = -1;
    notes.id = "notes";
    notes.focus();
  });
  await show({ calls: [{ tool: "ask_question", callId: "later", state: "input-available", input }] });
  await cards.tell("ask", "run", 2, "later", input);
  await page.getByLabel("A. Other").waitFor();
  const focused = await page.evaluate(() => {
    // The active element is read before the div is removed, since removal would drop the focus to
    // the body.
    const { activeElement } = document;
    document.getElementById("notes")!.remove();
    return activeElement?.id;
  });
  expect(focused).toBe("notes");

  // As after a clip was deleted.
  await show({ calls: [{ tool: "ask_question", callId: "last", state: "input-available", input }] });
  await cards.tell("ask", "run", 3, "last", input);
  await page.getByLabel("A. Other").waitFor();
  // With the focus on the body, nobody is working in the chat either, so the question must not
  // take it.
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true);
});

test("a change waits for a word, then its card stands in the same place with the notes", async () => {
  const { page } = cards;
  const tool = "edit_ravoscript";
  const classification = { kind: "track_delete", summary: "Delete 1 track?", details: ["Delete track x"] };
  const request = { operationId: "o", runId: "r", stepId: "e", payloadFingerprint: "f", classification };
  // The call is shown first without output, so that the confirmation has a card to stand in for.
  // The same id "e" returns as stepId and in the final result, which ties the three stages
  // together.
  await show({ calls: [{ tool, callId: "e", state: "input-available" }], expandMutationPreviews: true });
  await cards.tell("confirm", request);
  await page.getByRole("button", { name: "Approve" }).click();
  await page.getByTestId(`tool-card-${tool}`).waitFor();
  // The log is filled from the page, so the approval is waited for.
  await expect.poll(() => cards.log()).toContainEqual(["e", "approved"]);

  // The receipt "r1" appears both in the mutation and among the revertable operations, and the
  // track id is that of the project's one track.
  const preview = { trackId: testId(1), afterRavoscript: "N: C4 @1:1 → 2" };
  const mutations = [{ toolName: tool, receiptReference: "r1", clipPreviews: [preview] }];
  const output = { status: "success", data: {}, revert: { supported: true, operationIds: ["r1"] } };
  await show({ calls: [{ tool, callId: "e", state: "output-available", output }], mutationTurn: { mutations } });
  // One note fills the width, and lies at the top.
  const note = page.getByRole("img", { name: "Generated notes preview" }).locator("rect");
  const box = await note.evaluate((rect) => ["x", "y", "width", "height"].map((name) => rect.getAttribute(name)));
  expect(box).toEqual(["6", "6", "208", "8"]);
});

test("a request for media offers what can be done, and says when it is gone", async () => {
  const { page } = cards;
  const callOf = (callId: string, input: object) => ({
    tool: "request_media_action",
    callId,
    state: "input-available",
    input,
  });
  const mix = { action: "export_mix", phase: "awaiting_user", interactive: true };
  // Only "mix" has an entry under media. "old" has none, and so must say that it is no longer
  // available.
  await show({
    calls: [callOf("mix", { action: "export_mix" }), callOf("old", { action: "hum_to_midi" })],
    media: { mix: { ...mix, availableGestures: ["open_picker", "cancel"] } },
  });
  await page.getByText("Agent is requesting mix export (WAV, 32-bit float, 48 kHz) · awaiting user").waitFor();
  await page.getByText("Hum to MIDI is no longer available.").waitFor();
  // As with large text in a narrow chat.
  const reach = await page.locator(".activity-actions").evaluate((bar) => {
    bar.style.width = "180px";
    return [bar, ...bar.children].map((element) => element.getBoundingClientRect().left);
  });
  // reach[0] is the left edge of the bar itself. If it is also the smallest value, no button
  // sticks out to the left when the bar is narrow.
  expect(Math.min(...reach)).toBe(reach[0]);
  await page.getByRole("button", { name: "Change format" }).click();
  await expect.poll(() => cards.tell("formatRequest")).not.toBeNull();
  await page.getByRole("button", { name: "Choose destination" }).click();
  await page.getByRole("button", { name: "Skip" }).click();
  // Exactly these two gestures in this order: changing the format must not be logged as an answer
  // to the request.
  await expect
    .poll(async () => (await cards.log()).filter(([id]) => id === "mix"))
    .toEqual([
      ["mix", "open_picker"],
      ["mix", "cancel"],
    ]);
  // The request disappears while its call still has no output. It first reads as being requested,
  // and then as expired.
  await show({ media: {} });
  await page.getByText("Requesting media").first().waitFor();
  const expired = page.getByText("Export mix request expired. Issue a new request_media_action to retry.");
  await expired.waitFor();
  // Calls before it can take long.
  await show({ isAssistantBusy: true });
  // While the assistant is busy the expiry text has to go, as the request may still be on its way.
  await expired.waitFor({ state: "detached" });
  await show({ isAssistantBusy: false });
});

test("a suggestion is sent once, and offered again when it could not be sent", async () => {
  const { page } = cards;
  // The number is dropped as it is not text, and of the four left just the first three become
  // buttons, so "Slower" is missing.
  const input = { suggestions: ["Louder", 7, "Softer", "Faster", "Slower"] };
  await show({ calls: [{ tool: "suggest_follow_ups", callId: "s", state: "output-available", input }] });
  const buttons = page.locator(".follow-ups button");
  await expect.poll(() => buttons.allTextContents()).toEqual(["Louder", "Softer", "Faster"]);
  await show({ refusesMessages: true });
  await buttons.nth(0).click();
  await expect.poll(() => cards.log()).toContainEqual(["send", "Louder"]);
  // The message was tried and refused, so all three buttons must still be there for another go.
  await expect.poll(() => buttons.count()).toBe(3);
  await show({ refusesMessages: false });
  await buttons.nth(1).click();
  // Once one suggestion is accepted, the whole row goes, which rules out sending a second.
  await expect.poll(() => buttons.count()).toBe(0);
  await expect.poll(() => cards.log()).toContainEqual(["send", "Softer"]);
});
