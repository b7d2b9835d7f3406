/*
 * Starts a headless desktop with a page that is shown ahead of any window, and checks what becomes
 * of that page once a window exists. `startWithPage` makes the calls in the order that a launch
 * needs and returns the window with its probes. One test then loads the same address in the
 * window, the other a different one. The page's title carries the result, as its script sets it
 * from the answer to `hello`.
 */
import { afterAll, expect, it, vi } from "vitest";
import { createDesktop } from "./createDesktop.ts";
import { debugPage } from "./page/debugPage.ts";
import { removeTemporaryFolders, temporaryFolder } from "./testing/startStudio.ts";

afterAll(removeTemporaryFolders);

const bridgeScript = () => "window.channel = desktopChannel;";

/** An application whose page is there before it has made a window for it. */
async function startWithPage() {
  const ended = Promise.withResolvers<number>();
  const userData = temporaryFolder();
  const identity = { name: "Test Studio", version: "1.2.3", isPackaged: false, userData };
  const desktop = createDesktop({ ...identity, isHeadless: true, exit: ended.resolve });
  const served = vi.fn();
  desktop.schemes.declare(["testapp"]);
  desktop.schemes.handle("testapp", async ({ url }) => {
    served(url);
    const html = `<script>channel.invoke("hello", location.pathname).then((word) => (document.title = word))</script>`;
    return new Response(html, { headers: { "Content-Type": "text/html" } });
  });
  desktop.showAhead({ address: "testapp://app/", title: "Test Studio", background: "#11100f", bridgeScript });
  desktop.app.requestSingleInstanceLock();
  // Once the lock has been asked for it is too late: the call throws, whatever it is given.
  expect(() => desktop.showAhead({} as never)).toThrow("before the application starts");
  await desktop.app.whenReady();
  // The page was fetched though no window has been made yet.
  expect(served).toHaveBeenCalledWith("testapp://app/");

  // This handler comes after the page was served, so a question that the page asks early has to
  // wait for it.
  const hello = vi.fn((_, path) => `hello ${path}`);
  desktop.requests.handle("hello", hello);
  const window = desktop.createWindow({
    bounds: { x: 0, y: 0, width: 900, height: 600 },
    minimumSize: { width: 400, height: 300 },
    title: "Test Studio",
    background: "#11100f",
    frame: "system",
    bridgeScript,
  });
  return {
    window,
    served,
    hello,
    // The title changes when the answer arrives, at no fixed time, so it is polled.
    shows: (title: string) =>
      vi.waitFor(async () => expect(await debugPage(window.page).evaluate("document.title")).toBe(title)),
    quit() {
      desktop.app.quit();
      return ended.promise;
    },
  };
}

it("shows a page before its window, and answers what it has asked since", async () => {
  const { window, served, shows, quit } = await startWithPage();
  await window.page.load("testapp://app/");
  await shows("hello /");
  // Showing ahead and loading together fetch the address once; a second call would mean that the
  // page was loaded anew.
  expect(served.mock.calls.filter(([url]) => url === "testapp://app/")).toHaveLength(1);
  expect(await quit()).toBe(0);
});

it("gives its place to another page, and no answer, when the window wants that", async () => {
  const { window, hello, shows, quit } = await startWithPage();
  await window.page.load("testapp://app/other");
  await shows("hello /other");
  // The first page's script asks with "/", but the handler must have heard of "/other" alone.
  expect(hello.mock.calls.map(([, path]) => path)).toEqual(["/other"]);
  expect(await quit()).toBe(0);
});
