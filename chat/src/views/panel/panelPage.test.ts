// The panel as a person uses it, in the real browser, over the real store and a scripted model.
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openPanelPage } from "./testing/openPanelPage.ts";

/**
 * One page serves all the tests in their order. A test that leaves text in the field, another chat
 * open or a changed window behind changes what the next one finds, hence the tidying at the end of
 * many of them.
 */
let opened: Awaited<ReturnType<typeof openPanelPage>>;
let page: Page;
beforeAll(async () => {
  // The model's script. The line without a pattern gives the "Hello!" that the tests wait for. The
  // reply to "slow" takes a minute, long enough to queue, steer and cancel while the run is still
  // going.
  const lines = [
    { when: "^user.*slow", text: "Late.", delayMs: 60_000 },
    { when: "^user.*export", toolCalls: [{ name: "request_media_action", input: { action: "export_mix" } }] },
    {
      when: "^user.*mood",
      toolCalls: [{ name: "ask_question", input: { questions: [{ id: "mood", question: "Which one?" }] } }],
    },
    { text: "Hello!" },
  ];
  opened = await openPanelPage(lines, { show_recent_projects_on_start: true });
  page = opened.page;
  // When the other chat is there, this one has been loaded too.
  await button("2").click();
  await messages().last().waitFor();
  await button("1").click();
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
});
// When opening the page has failed, there is nothing to close, and the first error stays the one
// that is reported.
afterAll(() => opened?.close());

const area = () => page.getByRole("textbox", { name: "Message" });
/**
 * Exactness counts for a string, so that "1" doesn't also find "1 Queued". For a regular
 * expression Playwright ignores it.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const messages = () => page.locator("[data-chat-message-id]");
/** For a screen reader alone. */
const hears = (news: string) => page.getByText(news, { exact: true }).waitFor({ state: "attached" });
/**
 * Pixels still hidden below the view: a list 1000 high, scrolled by 600 in a view of 400, gives 0.
 * It is rounded because scrollTop can be a fraction.
 */
const distanceToEnd = () =>
  page.locator("[data-chat-message-list]").evaluate((list: Element) => {
    return Math.round(list.scrollHeight - list.scrollTop - list.clientHeight);
  });

it("lists recent projects below the greeting, and not as large as that", async () => {
  const heightOf = async (name: string) => (await page.getByRole("heading", { name }).boundingBox())!.height;
  expect(await heightOf("Recent projects")).toBeLessThan(24);
  expect(await heightOf("Welcome")).toBeGreaterThan(40);
});

it("chooses a model with the keys", async () => {
  await area().click();
  // Two tabs lead from the message field to the model's button, and Enter opens its menu. A new
  // control between them would break this path.
  for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  const slider = page.getByRole("slider", { name: "Preset" });
  await slider.press("ArrowRight");
  await button(/^Model and effort: Deep/).waitFor();
  await button("Show advanced").click();
  await page.getByRole("menuitemradio", { name: /Sonnet 5.5/ }).click();
  await page.getByRole("slider", { name: "Reasoning effort" }).press("End");
  await button(/^Model and effort: Claude Sonnet 5.5 \w+/).waitFor();
  await button("Show simplified").click();
  await page.getByText("Move the slider to return to a preset.").waitFor();
  // Home goes back to the first preset, Quick. After Escape the focus has to be on the button
  // again, which the poll proves by reading the label of the focused element.
  await slider.press("Home");
  await page.keyboard.press("Escape");
  await expect
    .poll(() => page.evaluate("document.activeElement.getAttribute('aria-label')"))
    .toMatch(/^Model and effort: Quick/);
});

it("lets who uses the mouse beside the message write on in it", async () => {
  await area().fill("");
  // Four ways to use the mouse near the field: a click on the box's edge, the model menu closed
  // with Escape, the same menu closed by its own button, and the attachment menu closed with
  // Escape after a move with the arrow key.
  const presses = [
    () => page.locator(".composer-box").click({ position: { x: 4, y: 4 } }),
    async () => {
      await button(/^Model and effort/).click();
      await page.keyboard.press("Escape");
    },
    async () => {
      await button(/^Model and effort/).click();
      await button(/^Model and effort/).click();
    },
    async () => {
      await button("Attach or record").click();
      await page.getByRole("menuitem", { name: "Record MIDI" }).waitFor();
      await page.keyboard.press("ArrowDown");
      await page.keyboard.press("Escape");
    },
  ];
  for (const press of presses) {
    // Takes the focus out of the field first, so that the letter arrives only if the press has
    // brought it back. Four presses that all work leave "rrrr".
    await page.getByRole("heading", { name: "Recent projects" }).click();
    await press();
    await page.keyboard.type("r");
  }
  expect(await area().inputValue()).toBe("rrrr");
  await area().fill("");
});

it("removes a file at the top of a list that leaves the text out of view", async () => {
  const { width, height } = page.viewportSize()!;
  // Forty files in a window this low push the text out of view. The old size is put back at the
  // end for the tests that follow.
  await page.setViewportSize({ width, height: 320 });
  const transfer = await page.evaluateHandle(`(() => {
    const transfer = new DataTransfer();
    for (let index = 0; index < 40; index++) transfer.items.add(new File(["a"], index + ".txt"));
    return transfer;
  })()`);
  await area().dispatchEvent("drop", { dataTransfer: transfer });
  await button("Remove 0.txt").click();
  await button("Remove 0.txt").waitFor({ state: "detached", timeout: 5000 });
  // The buttons are gathered once, so it does no harm that the list shrinks with each click.
  // Clicks by script need no button to be in view.
  await button(/^Remove/).evaluateAll((rest: HTMLElement[]) => rest.forEach((each) => void each.click()));
  await page.setViewportSize({ width, height });
});

it("lets who writes go on in the field that takes the other's place while a project is read", async () => {
  await area().fill("Slow");
  // Each round swaps the fields and types on without a click: "Slow" and "er," give "Slower,",
  // then " please" is added in the first field again.
  for (const [isReading, typed, text] of [
    [true, "er,", "Slower,"],
    [false, " please", "Slower, please"],
  ] as const) {
    await page.evaluate(`probe.setReading(${isReading})`);
    await page.getByTestId("studio-empty-chat-drop-zone").waitFor({ state: isReading ? "detached" : "visible" });
    // The keys go to whatever has the focus. The text comes out right only if the new field has
    // taken the focus and has its caret at the end, which is what useWriteOn sees to.
    await page.keyboard.type(typed);
    expect(await area().inputValue()).toBe(text);
  }
  await area().fill("");
});

it("takes what is typed while a chat is being made for its message, unless that begins with a space, which plays", async () => {
  await page.getByRole("heading", { name: "Recent projects" }).click();
  // The page keeps the function that beginChat returns. The chat counts as being made until the
  // test calls it, so the test decides what is typed before and what after.
  await page.evaluate("globalThis.showChat = probe.beginChat()");
  await page.keyboard.type(" Write mp");
  // Backspace takes away the "p" and "e" completes "Write me". The Enter neither sends the text
  // nor adds a line to it, and the space at the very beginning is missing from the result.
  for (const key of ["Backspace", "e", "Enter"]) await page.keyboard.press(key);
  // Nothing shows up in the open chat's field meanwhile. The text appears with the new chat.
  expect(await area().inputValue()).toBe("");
  await page.evaluate("showChat()");
  await expect.poll(() => area().inputValue()).toBe("Write me");
  await area().fill("");
});

it("takes along what is typed in another chat's message while a chat is being made", async () => {
  await button("2").click();
  await messages().last().waitFor();
  await area().click();
  // This draft belongs to chat 2 and has to survive. What is typed once the making has begun is
  // shown behind it at first, as "LaterWri", but goes along to the new chat.
  await page.keyboard.type("Later");
  await page.evaluate("globalThis.showChat = probe.beginChat()");
  await area().click();
  await page.keyboard.type("Wri");
  await page.keyboard.press("Enter");
  expect(await area().inputValue()).toBe("LaterWri");
  // A click by script sends no pointer press and moves no focus. A real press would leave the
  // following keys to what was pressed, as the next test shows.
  await button("1").evaluate((element: HTMLElement) => element.click());
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
  await page.evaluate("showChat()");
  // Typed just after the chat has come, and still added to "Wri" to make "Write".
  await page.keyboard.type("te");
  await expect.poll(() => area().inputValue()).toBe("Write");
  await area().fill("");
  await button("2").click();
  // Chat 2 has its own draft back, without the "Wri" that was meant for the new chat.
  await expect.poll(() => area().inputValue()).toBe("Later");
  await area().fill("");
  await button("1").click();
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
});

it("leaves the keys to what is pressed while a chat is being made, also once it has come", async () => {
  await page.getByRole("heading", { name: "Recent projects" }).click();
  await page.evaluate("globalThis.showChat = probe.beginChat()");
  await page.keyboard.type("Slower");
  // This press ends the taking of keys. "Slower" was typed before it and is kept, while the "x"
  // after it is not, neither now nor when the chat has come.
  await page.getByRole("heading", { name: "Recent projects" }).click();
  await page.keyboard.type("x");
  await page.evaluate("showChat()");
  await expect.poll(() => area().inputValue()).toBe("Slower");
  await page.keyboard.type("x");
  expect(await area().inputValue()).toBe("Slower");
  await area().fill("");
});

it("puts what was written before a sign-in into no second chat, when it is still where it was", async () => {
  await button("2").click();
  await messages().last().waitFor();
  await area().fill("Mine");
  // The stored prompt is the same text as the draft in chat 2. It must not be put into chat 1 as
  // well.
  await page.evaluate("sessionStorage.setItem('ravo-agent.pendingPrompt', 'Mine')");
  await button("1").click();
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
  // The composer appears before its messages, and before it is known which chat is open.
  await page.evaluate("probe.setReading(true)");
  // Waits until the stored prompt has been taken. Without this the empty field checked below would
  // prove nothing, since the prompt might still be on its way.
  await expect.poll(() => page.evaluate("sessionStorage.getItem('ravo-agent.pendingPrompt')")).toBeNull();
  await page.evaluate("probe.setReading(false)");
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
  expect(await area().inputValue()).toBe("");
  await button("2").click();
  // The text is still in the chat in which it was written.
  await expect.poll(() => area().inputValue()).toBe("Mine");
  await area().fill("");
  await button("1").click();
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
});

it("sends the first message of a chat once, with its files, and not while one of them can't go: what is typed between goes into the message", async () => {
  const zone = page.getByTestId("studio-empty-chat-drop-zone");
  const transfer = await page.evaluateHandle(`(() => {
    const transfer = new DataTransfer();
    for (const name of ["Nylon.wav", "notes.txt"]) transfer.items.add(new File(["a"], name));
    return transfer;
  })()`);
  await zone.dispatchEvent("dragenter", { dataTransfer: transfer });
  await page.getByText("Drop to attach").waitFor();
  await zone.dispatchEvent("drop", { dataTransfer: transfer });
  await page.getByText("1:05").waitFor();
  // Nobody has clicked into the field: the drop itself must have given it the focus. The same
  // holds below, after the button that removes a file, or " there" would be lost.
  await page.keyboard.type("Hi");
  // There is text by now, so it is notes.txt that holds the message back. Removing that file lets
  // it go.
  expect(await button("Send message").isDisabled()).toBe(true);
  await button("Remove notes.txt").click();
  await page.keyboard.type(" there");
  expect(await button("Send message").getAttribute("title")).toBe("Send message");
  // The second click must not send again. Two messages, the user's and the reply, show that it was
  // sent once.
  await button("Send message").dblclick();
  await page.getByText("Hello!").waitFor();
  expect(await messages().count()).toBe(2);
  await messages().first().getByText("Hi there").waitFor();
  await messages().first().getByText("Nylon.wav").waitFor();
  expect(await button("Send message").getAttribute("title")).toBe("Send message");
  // The message has gone with its text, and the composer that took the place of the start's field
  // has the focus, ready for the next one.
  expect([
    await area().inputValue(),
    await area().evaluate((field: Element) => field === document.activeElement),
  ]).toEqual(["", true]);
});

it("sends a message as soon as its file is read, when Enter came before that, also the first one", async () => {
  await page.reload();
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
  // The number of messages that are there before each round. A round adds the user's message and
  // the reply, so the count goes from 0 to 2 and then to 4, and the message with the file stands
  // at the index itself.
  for (const index of [0, 2]) {
    const transfer = await page.evaluateHandle(`(() => {
      const transfer = new DataTransfer();
      transfer.items.add(new File(["a"], "Long.wav"));
      return transfer;
    })()`);
    await area().dispatchEvent("drop", { dataTransfer: transfer });
    await area().fill("And this?");
    // Comes while the file is still being checked. The message then goes by itself, without a
    // second Enter.
    await area().press("Enter");
    await page.getByText("Checking, then sending…").waitFor();
    await expect.poll(() => messages().count()).toBe(index + 2);
    await messages().nth(index).getByText("Long.wav").waitFor();
    // The button is back once the run is over. The next round would otherwise have its message
    // queued instead of sent.
    await button("Send message").waitFor();
  }
});

it("grows from two lines to ten, and adds no line for an Enter that does nothing", async () => {
  await area().press("Enter");
  await area().press("Control+Enter");
  expect(await area().inputValue()).toBe("");
  // The visible height, and whether there is more text than fits in it.
  const size = () => area().evaluate((text: Element) => [text.clientHeight, text.scrollHeight > text.clientHeight]);
  // Two lines take 40 pixels and ten take 200, so a line is 20 high. The eleventh line below
  // leaves the height at 200 and makes the field scroll.
  expect(await size()).toEqual([40, false]);
  await area().fill(Array(10).fill("x").join("\n"));
  expect(await size()).toEqual([200, false]);
  await area().press("Shift+Enter");
  expect(await size()).toEqual([200, true]);
  await area().fill("");
  expect(await size()).toEqual([40, false]);
});

it("queues what is written meanwhile, gives it back, and stops", async () => {
  // The scripted reply is a minute away, so everything until the cancelling happens during one
  // run.
  await area().fill("slow");
  await area().press("Enter");
  await button("Cancel generation").waitFor();
  await area().fill("And the bass?");
  await area().press("Enter");
  await page.getByText("1 Queued").waitFor();
  // Editing takes the message out of the queue and puts its text back into the field, from where
  // Control+Enter sends it as steering.
  await button("Edit queued message").click();
  expect(await area().inputValue()).toBe("And the bass?");
  await area().press("Control+Enter");
  await page.getByText("Steering").waitFor();
  expect(await button("Steer queued message").count()).toBe(0);
  // The waiting message goes first, so that nothing is left to be sent when the run is cancelled.
  await button("Remove steering message").click();
  await button("Cancel generation").click();
  await button("Send message").waitFor();
  await hears("The agent has stopped.");
});

it("says that a message waits for the user while the agent does", async () => {
  // The script answers this with a request for an export, which waits until the user chooses or
  // skips.
  await area().fill("export it");
  await area().press("Enter");
  await button("Skip").waitFor();
  await hears("The agent waits for your answer.");
  // Sent while the agent waits, the message is held back. It appears in the chat only after the
  // Skip below.
  await area().fill("Only the bass");
  await area().press("Enter");
  await page.getByText("once you have chosen above").waitFor();
  await button("Skip").click();
  await messages().getByText("Only the bass").waitFor();
  await button("Send message").waitFor();
  await hears("The agent has answered.");
});

it("lets who has typed an answer write on in the message", async () => {
  // The script answers with a question that offers no choices, so the form has only its field for
  // an answer of one's own.
  await area().fill("Another mood");
  await area().press("Enter");
  await page.getByLabel("A. Other").waitFor();
  // Typed without a click: the form must have taken the focus when it appeared, and must give it
  // back to the message once Enter has answered it.
  await page.keyboard.type("Sad");
  await page.keyboard.press("Enter");
  await page.getByText("You answered: Sad").waitFor();
  await page.keyboard.type("r");
  expect(await area().inputValue()).toBe("r");
  await area().fill("");
  await button("Send message").waitFor();
});

it("follows the end of the chat until the user scrolls away, and opens another chat at its end", async () => {
  await button("2").click();
  await page.getByText("Tasks", { exact: false }).first().waitFor();
  await expect.poll(distanceToEnd).toBe(0);
  await page.locator("[data-chat-message-list]").hover();
  // A wheel turned upwards by 400 ends the following. The checks ask for more than 300 only, which
  // leaves room for small differences in the layout.
  await page.mouse.wheel(0, -400);
  await expect.poll(distanceToEnd).toBeGreaterThan(300);
  // Six lines make the field higher and the list lower. That change of size must not pull the
  // reader back to the end, but sending a message does.
  await area().fill("1\n2\n3\n4\n5\n6");
  expect(await distanceToEnd()).toBeGreaterThan(300);
  await area().press("Enter");
  await page.getByText("Hello!").waitFor();
  await expect.poll(distanceToEnd).toBe(0);
  // The list hears of its own last move only when the reply has grown on.
  await page.evaluate(`(() => {
    const list = document.querySelector("[data-chat-message-list]");
    const grow = () => list.firstElementChild.append(Object.assign(document.createElement("div"), { style: "height: 200px" }));
    grow();
    list.addEventListener("scroll", grow, { once: true, capture: true });
  })()`);
  // A fixed wait, because a poll for 0 could succeed before the scroll event has added the second
  // block.
  await pause(200);
  expect(await distanceToEnd()).toBe(0);
  // So it is with a shorter chat.
  await page.evaluate(`(() => {
    const list = document.querySelector("[data-chat-message-list]");
    const filler = Object.assign(document.createElement("div"), { style: "height: 3000px" });
    list.firstElementChild.append(filler);
    setTimeout(() => {
      filler.style.height = "0";
      [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "1").click();
      list.addEventListener("scroll", () => (filler.style.height = "1000px"), { once: true, capture: true });
    }, 200);
  })()`);
  // Covers the 200 milliseconds until the page's own timer opens the shorter chat, and the growth
  // that its first scroll event sets off afterwards.
  await pause(600);
  expect(await distanceToEnd()).toBe(0);
  // Removes the blocks put in by hand. React knows nothing of them, and they would lengthen the
  // list for the later tests.
  await page.evaluate(
    `document.querySelectorAll("[data-chat-message-list] > * > [style^=height]").forEach((filler) => filler.remove())`,
  );
});

it("shows the beginning of a question that is longer than the view, and the end once it is answered", async () => {
  const list = page.locator("[data-chat-message-list]");
  const question = list.getByText("Strings or choir?");
  // Puts a section with the class of a real question into the list. At 2000 pixels it is higher
  // than the view, so its beginning and its end can't both be shown.
  await list.evaluate((element) => {
    const form = Object.assign(document.createElement("section"), { className: "question-form" });
    form.append("Strings or choir?");
    form.style.minHeight = "2000px";
    element.firstElementChild!.append(form);
  });
  const topOf = async (part: typeof list) => Math.round((await part.boundingBox())!.y);
  // No distance between the tops means that the question begins exactly where the view does.
  await expect.poll(async () => (await topOf(question)) - (await topOf(list))).toBe(0);
  // Reading on, the user chooses something, and the question grows by it.
  await list.evaluate((element) => element.scrollBy(0, 700));
  await pause(100);
  await question.evaluate((form) => {
    form.style.minHeight = "2100px";
  });
  await pause(200);
  // Scrolled on by 700, the question starts 700 above the view, and growing by 100 at its lower
  // end must not move the reader.
  expect((await topOf(question)) - (await topOf(list))).toBe(-700);
  // Whoever reads further up is told that the agent can't go on.
  const waits = button("The agent waits for your answer");
  // The margin moves the question far below, and the list goes to its top, so the question is out
  // of sight and the button has to appear.
  await question.evaluate((form) => {
    form.style.marginTop = "3000px";
    form.closest("[data-chat-message-list]")!.scrollTo(0, 0);
  });
  await waits.waitFor();
  // An export that has got its place needs nobody.
  const become = (look: Record<string, string>) =>
    question.evaluate((form, look) => {
      // Setting the style attribute replaces all of it. That is why the minimum height is named
      // again when the section turns back into a question.
      for (const [name, value] of Object.entries(look)) form.setAttribute(name, value);
    }, look);
  await become({ class: "activity-row", "data-actions": "", style: "margin-top: 6000px" });
  await waits.waitFor({ state: "detached" });
  await become({ class: "question-form", style: "min-height: 2100px; margin-top: 3000px" });
  // Leads to the beginning of the question, not to the end of the chat. Once the question is in
  // view, the button has no more use.
  await waits.click();
  await expect.poll(async () => (await topOf(question)) - (await topOf(list))).toBe(0);
  await waits.waitFor({ state: "detached" });
  // With the question gone, the list follows the end again.
  await question.evaluate((form) => form.remove());
  await expect.poll(distanceToEnd).toBe(0);
});

it("keeps the buttons below a long message, and the reply to another one, in view in a low window", async () => {
  await button("2").click();
  await page.getByText("Tasks", { exact: false }).first().waitFor();
  const { width, height } = page.viewportSize()!;
  await page.setViewportSize({ width, height: 420 });
  // Twelve letters with an empty line between each two make 23 lines, more than the ten to which
  // the field grows.
  const text = Array(12).fill("x").join("\n\n");
  const replies = page.getByText("Hello!");
  await replies.first().waitFor();
  // Earlier replies read "Hello!" too, so the new one is known only by the growing count.
  const earlier = await replies.count();
  await area().fill(text);
  await area().press("Enter");
  await expect.poll(() => replies.count()).toBeGreaterThan(earlier);
  const reply = replies.last();
  // Fills the field again after the reply has come, because the field at its full height leaves
  // the list the least room.
  await area().fill(text);
  await expect.poll(distanceToEnd).toBe(0);
  for (const part of [button("Send message"), reply]) {
    const isShown = () =>
      part.evaluate((element: Element) => {
        const { x, y, width, height } = element.getBoundingClientRect();
        // Asks what lies at the middle of the element. If it is cut off or covered there,
        // something else is found, although the element has a place in the layout.
        return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
      });
    await expect.poll(isShown).toBe(true);
  }
  await area().fill("");
  await page.setViewportSize({ width, height });
});

it("keeps a long list of tasks to its own place, so that nothing can scroll the chat's header away", async () => {
  await button("2").click();
  const list = page.locator(".agent-tasks > ol");
  await list.evaluate((element) => {
    // Copies the last task twenty times, enough to need more room than the list has.
    for (let count = 0; count < 20; count += 1) element.append(element.lastElementChild!.cloneNode(true));
  });
  const hiddenBelow = ({ scrollHeight, clientHeight }: Element) => scrollHeight - clientHeight;
  expect(await list.evaluate(hiddenBelow)).toBeGreaterThan(300);
  // The overflow stays in the list. If the panel itself had any, scrolling it could move the
  // header out of view.
  expect(await page.locator(".chat-panel").evaluate(hiddenBelow)).toBe(0);
  await list.evaluate((element) => {
    // Takes out the twenty copies from the end, which leaves the entries that React made.
    for (let count = 0; count < 20; count += 1) element.lastElementChild!.remove();
  });
});

it("sends the address's prompt once", async () => {
  // The reload below opens the page with this address. Once the prompt is sent, it must be gone
  // from the address while the other parameter stays, or the next reload would send it again.
  await page.evaluate("history.replaceState(null, '', '/?prompt=From%20afar&more=1')");
  await page.reload();
  await page.getByText("Hello!").waitFor();
  expect(await messages().count()).toBe(2);
  expect(new URL(page.url()).search).toBe("?more=1");
});

it("records into a new project from the start page", async () => {
  await page.evaluate("history.replaceState(null, '', '/?start')");
  await page.reload();
  await button("Attach or record").click();
  await page.getByRole("menuitem", { name: "Record MIDI" }).click();
  // The title stands for the project that is open, so this shows that one was made for the
  // recording. The address keeps its "?start".
  await expect.poll(() => page.title()).toBe("Recording");
  expect(new URL(page.url()).search).toBe("?start");
});

it("keeps what is typed on after the first message of a chat for the next one", async () => {
  await page.evaluate("history.replaceState(null, '', '/')");
  await page.reload();
  // Until its messages are there, the chat has another field.
  await page.getByTestId("studio-empty-chat-drop-zone").waitFor();
  await area().fill("Hi");
  await area().press("Enter");
  // Typed right after Enter, without a click, while the start's field gives way to the composer.
  // useFocusAfterStart moves the focus and takes over what was written, so no key may be lost on
  // the way.
  await page.keyboard.type("Then a song");
  await page.getByText("Hello!").waitFor();
  expect(await area().inputValue()).toBe("Then a song");
});

it("says that the agent needs a model, until there is one", async () => {
  // Refuses the presets, so the page has no model to offer. The message field is then missing
  // altogether, while the start page still greets and lets a project be imported.
  await page.route("**/model-presets", (route) => route.fulfill({ status: 404, json: { error: "None" } }));
  await page.reload();
  await button("Open settings").waitFor();
  expect(await area().count()).toBe(0);
  await page.evaluate("history.replaceState(null, '', '/?start')");
  await page.reload();
  await page.getByRole("heading", { name: "Welcome to Corvane" }).waitFor();
  await button("Import project…").waitFor();
  await page.unroute("**/model-presets");
  await page.reload();
  await area().waitFor();
  // Empties the list in place, so that errors from the refused requests don't count in the check
  // that ends the last test.
  opened.errors.length = 0;
});

it("makes the project and the chat for the first message, once", async () => {
  await page.evaluate("history.replaceState(null, '', '/?start')");
  await page.reload();
  await page.getByText("None", { exact: true }).waitFor();
  // An empty message makes no project. It only brings a notice.
  await area().press("Enter");
  await page.getByText("Please enter a prompt").waitFor();
  // With this address the first attempt comes to nothing. The field then has to be enabled and
  // focused again with its text kept, so that "ng" makes "A song" of "A so".
  await page.evaluate("history.replaceState(null, '', '/?start&unwanted')");
  await area().fill("A so");
  await area().press("Enter");
  await expect.poll(() => area().evaluate((field) => field.matches(":focus:enabled"))).toBe(true);
  await page.keyboard.type("ng");
  expect(await area().inputValue()).toBe("A song");
  await page.evaluate("history.replaceState(null, '', '/?start')");
  await area().press("Enter");
  // The second Enter comes while the first is still at work. One project, as the title "1 created"
  // says, and two messages show that it has no effect.
  await area().press("Enter");
  await page.getByText("Hello!").waitFor();
  expect(await area().evaluate((field) => field.matches(":focus"))).toBe(true);
  expect(await messages().count()).toBe(2);
  await expect.poll(() => page.title()).toBe("1 created");
  expect(opened.errors).toEqual([]);
});
