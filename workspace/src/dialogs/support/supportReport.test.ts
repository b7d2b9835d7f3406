/*
 * Tests the feedback dialog and the shortcuts help in a browser page that Playwright drives. The
 * tests share one running service and one built page, and each opens the page anew with prepare,
 * which sets a token and a fake desktop bridge. The first sends a report to the local service and
 * reads what was stored in its data folder. The second holds the request back in the browser and
 * chooses how it ends, and the third only reads the help.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import {
  type ServiceProgram,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import type { Route } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildTestPage, type TestPages } from "../../signIn/testing/openTestPage.ts";

let service: ServiceProgram;
let pages: TestPages;
beforeAll(async () => {
  [service, pages] = await Promise.all([
    startServiceProgram(),
    buildTestPage(join(import.meta.dirname, "testing", "dialogsPage")),
  ]);
});
// When beforeAll has failed, neither variable is set, so both are checked before they are used.
afterAll(async () => {
  await pages?.close();
  if (service) await stopServiceProgram(service);
});

/** A main process that has logged something, and crashed once. */
function prepare({ url, accessToken }: { url: string; accessToken: string }) {
  // The test page's main.tsx reads accessToken from this same global object.
  Object.assign(globalThis, {
    accessToken,
    corvaneDesktop: {
      addresses: { serviceBaseUrl: url },
      getSupportRuntimeInfo: async () => undefined,
      getAppVersion: async () => "1.2.3",
      // Three attachments come of this: the record, the console text and the dump, whose ending
      // counts in upper case too. The stderr tail is blank and makes no file.
      getSupportDiagnosticBundle: async () => ({
        events: [],
        consoleTail: " [warn] late \n",
        sidecarStderrTail: " ",
        crashDumpAttachment: { filename: "one.DMP", contentBase64: btoa("crash") },
      }),
      getSupportProjectBundle: async () => undefined,
    },
  });
}

test("the dialog sends what the user writes, with what helps to understand it", async () => {
  const { token } = await signInStudio(service);
  const page = await pages.open("studio", prepare, { url: service.url, accessToken: token() });
  await page.getByRole("button", { name: "Feedback" }).click();
  const dialog = page.getByRole("dialog", { name: "Send feedback" });
  const send = dialog.getByRole("button", { name: "Send feedback" });
  expect(await send.isDisabled()).toBe(true);

  // The first attempt has to fail. The text must then still be there as it was typed, spaces
  // included, so that a second click on the same button can send it.
  await page.context().setOffline(true);
  // Typed without a click into the field first, so the dialog has to put the focus there by
  // itself.
  await page.keyboard.type(" The loop clicks. ");
  await send.click();
  await dialog.getByRole("alert").waitFor();
  expect(await dialog.getByRole("textbox", { name: "Feedback" }).inputValue()).toBe(" The loop clicks. ");
  await page.context().setOffline(false);
  await send.click();
  // The service runs on this computer.
  await dialog.getByText("It was sent to nobody.").waitFor();
  // What has been sent can't be sent a second time from the same dialog.
  expect(await send.isDisabled()).toBe(true);
  await dialog.getByRole("button", { name: "Close", exact: true }).click();
  await dialog.waitFor({ state: "detached" });

  const reports = join(service.dataFolder, "reports");
  const report = join(reports, readdirSync(reports)[0]!);
  const read = (name: string) => readFileSync(join(report, name), "utf8");
  // The attachments are numbered from 1 in the order in which they are collected. The blank stderr
  // tail leaves no gap in the numbers.
  expect(readdirSync(report).sort()).toEqual([
    "1-diagnostics.json",
    "2-studio-console.txt",
    "3-one.DMP",
    "context.json",
    "message.txt",
  ]);
  // The spaces and the line break around both texts are gone, and the dump is back from Base64 to
  // its bytes.
  expect([read("message.txt"), read("2-studio-console.txt"), read("3-one.DMP")]).toEqual([
    "The loop clicks.",
    "[warn] late",
    "crash",
  ]);
  expect(JSON.parse(read("1-diagnostics.json"))).not.toHaveProperty("crashDumpAttachment");
  expect(JSON.parse(read("context.json"))).toMatchObject({
    session: { projectId: null, platform: "desktop" },
    app: { version: "1.2.3" },
    sync: { status: "synced", outbox: [] },
  });

  await page.keyboard.press("Escape");
  expect(await dialog.count()).toBe(0);
});

test("the dialog can be closed while it sends: the text is kept until then, and the end of it is told", async () => {
  const page = await pages.open("studio", prepare, { url: "https://api.corvane.example", accessToken: "token" });
  const dialog = page.getByRole("dialog", { name: "Send feedback" });
  const text = dialog.getByRole("textbox", { name: "Feedback" });
  const notices = () => page.evaluate(() => (globalThis as unknown as { probe: { notices: string[] } }).probe.notices);
  const open = () => page.getByRole("button", { name: "Feedback", exact: true }).click();
  // Sends, closes the dialog while the request is still out, and only then gives the request the
  // end that the caller chose.
  const sendAndClose = async (end: (route: Route) => Promise<void>) => {
    // Resolves with the caught route. Waiting for it makes sure that the request is on its way
    // before Escape closes the dialog; it stays unanswered until end is called.
    const held = Promise.withResolvers<Route>();
    // The handler serves one request and is then gone, so the next call catches its request with a
    // promise of its own.
    await page.route("**/support/report", held.resolve, { times: 1 });
    await dialog.getByRole("button", { name: "Send feedback" }).click();
    const route = await held.promise;
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
    await end(route);
  };

  await open();
  await text.fill("The loop clicks.");
  await sendAndClose((route) => route.abort());
  // The notice comes some time after the dialog has closed, so it is polled for.
  await expect.poll(notices).toEqual([expect.stringContaining("couldn’t be sent")]);
  // Shows that the text outlives the page and isn't just held in its memory. The list of notices
  // starts afresh too, which is why the next check expects a single one.
  await page.reload();
  await open();
  expect(await text.inputValue()).toBe("The loop clicks.");

  // The answer comes from another origin than the page's, so the browser hands it over only with
  // this header.
  await sendAndClose((route) => route.fulfill({ json: { ok: true }, headers: { "access-control-allow-origin": "*" } }));
  await expect.poll(notices).toEqual(["Thanks — your feedback has been received."]);
  await open();
  // The failure above kept the text; success has cleared it.
  expect(await text.inputValue()).toBe("");
});

test("the help lists every shortcut, as the keys that are pressed", async () => {
  const page = await pages.open("studio", prepare, { url: service.url, accessToken: "" });
  await page.getByRole("button", { name: "Shortcuts" }).click();
  const dialog = page.getByRole("dialog", { name: "Keyboard shortcuts" });
  const titles = ["General", "Detail Panel", "View", "Arrangement", "Piano roll", "Scroll and zoom"];
  expect(await dialog.getByRole("heading", { level: 3 }).allTextContents()).toEqual(titles);
  const zoom = dialog.getByRole("listitem").filter({ hasText: "Zoom the app" });
  // Two combinations with each key in a kbd of its own. The last is a minus sign, not the hyphen
  // of a keyboard.
  expect(await zoom.locator("kbd").allTextContents()).toEqual(["Ctrl", "+", "Ctrl", "−"]);
  // In "Ctrl++" the first plus joins the keys and the second is the key itself.
  expect(await zoom.innerText()).toContain("Ctrl++ / Ctrl+−");
  await page.keyboard.press("Escape");
  expect(await dialog.count()).toBe(0);
});
