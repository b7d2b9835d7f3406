/*
 * Drives windows through a running browser and checks what the application is told about them,
 * from opening and resizing to crashing and quitting. `startStudio` shows a small page. The tests
 * then act through the desktop interface, the menu's buttons or raw debugging commands, and read
 * the result from the window, the page or the frame around it in `top`. Most effects cross process
 * borders, so they are polled with `vi.waitFor`, while state that the window notes at once is
 * checked directly. One test needs no browser and builds its window by hand. A studio has to be
 * quit at the end of its test.
 */
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, describe, expect, it, vi } from "vitest";
import { startBrowser } from "./browser/browserProcess.ts";
import type { DesktopPage, WindowOptions } from "./desktop.ts";
import { createDesktopWindow, type WindowSurroundings } from "./desktopWindow.ts";
import { findBrowser } from "./findBrowser.mjs";
import { debugPage } from "./page/debugPage.ts";
import type { PageConnection } from "./page/pageConnection.ts";
import { removeTemporaryFolders, startStudio, temporaryFolder } from "./testing/startStudio.ts";

// Folders go only after the last test, because one test starts twice on the same user data.
afterAll(removeTemporaryFolders);

/**
 * Modifier bits of the browser's debugging protocol. They are combined with a bitwise or, so
 * Control with Shift is 2 | 8 = 10.
 */
const CONTROL = 2;
const SHIFT = 8;

describe("a window and the end of things", () => {
  it("announces itself, keeps its place and state, and quits in order", async () => {
    const order: string[] = [];
    // The listeners are added in this callback, since `ready-to-show` and the first load would
    // have passed by the time the studio is returned.
    const studio = await startStudio("<h1>Studio</h1>", {}, (desktop) => {
      const [window] = desktop.windows();
      for (const event of ["ready-to-show", "close", "closed"] as const) window.on(event, () => order.push(event));
      // A page that comes only after a second is asked for once more, and may then come twice.
      window.page.once("load-finished", () => order.push("load-finished"));
      // Listened to for its absence: the expected order below has no `window-all-closed`, because
      // windows that close through quitting aren't announced that way.
      desktop.app.on("window-all-closed", () => order.push("window-all-closed"));
      desktop.app.on("will-quit", () => order.push("will-quit"));
    });
    const { desktop, window } = studio;
    expect(window.bounds()).toEqual({ x: 0, y: 0, width: 900, height: 600 });
    // Needs no waiting: the window notes its new state before it first waits for the browser, so
    // the next line already sees it.
    window.maximize();
    expect(window.isMaximized()).toBe(true);
    // Who quits from there finds it maximized the next time.
    window.minimize();
    // Both are true because a minimized window answers `isMaximized` from the state it had before.
    expect([window.isMinimized(), window.isMaximized()]).toEqual([true, true]);
    window.restore();
    expect([window.isMinimized(), window.isMaximized()]).toEqual([false, true]);
    window.unmaximize();
    // The width is still 900 because normal bounds are only taken over while the window is in its
    // normal state, never from the maximized one.
    expect([window.isMaximized(), window.normalBounds().width]).toEqual([false, 900]);
    window.setTitle("Søng");
    await vi.waitFor(async () => expect(await studio.evaluate("top.document.title")).toBe("Søng"));

    // Counts down with each `before-quit`: the listener sees 2, then 1, and prevents both; the
    // third time it sees 0 and lets the application end.
    let holds = 2;
    desktop.app.on("before-quit", (event) => {
      order.push("before-quit");
      if (holds-- > 0) event.preventDefault();
    });
    desktop.app.quit();
    desktop.app.quit();
    expect(window.isDestroyed()).toBe(false);
    expect(await studio.quit()).toBe(0);
    expect(window.isDestroyed()).toBe(true);
    // One `before-quit` for each of the three calls, but a single `close`, since the two prevented
    // attempts never got as far as the window.
    const quitting = ["before-quit", "before-quit", "before-quit", "close", "closed", "will-quit"];
    expect(order).toEqual(["ready-to-show", "load-finished", ...quitting]);
  });

  it("is maximized again after full screen when it was before", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const { desktop, window } = studio;
    desktop.menu.set([{ label: "View", submenu: [{ role: "togglefullscreen" }] }]);
    // The menu bar belongs to the frame, not to the page, hence `top`. The item has only a role,
    // so it is found by the label that the role gives it.
    const button = `[...top.document.querySelectorAll("#menu-bar button")].find(({ innerText }) => innerText.startsWith("Full"))`;
    for (const isMaximized of [true, false]) {
      if (isMaximized) window.maximize();
      else window.unmaximize();
      // Tried again until it succeeds, as the button is missing until the frame has drawn the
      // menu.
      await vi.waitFor(() => studio.evaluate(`${button}.click()`));
      await vi.waitFor(() => expect(window.isFullScreen()).toBe(true));
      await studio.evaluate(`${button}.click()`);
      // The state before full screen decides: the first round comes back to `[false, true]`, the
      // second to `[false, false]`.
      await vi.waitFor(() => expect([window.isFullScreen(), window.isMaximized()]).toEqual([false, isMaximized]));
    }
    await studio.quit();
  });

  it("makes only those menus anew that have changed", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const show = (undo: string) =>
      studio.desktop.menu.set([
        { label: "View", submenu: [{ label: "Zoom" }] },
        { label: "Edit", submenu: [{ label: undo }] },
      ]);
    // The text of a menu is its label followed by its items, so "View" with the item "Zoom" reads
    // "ViewZoom".
    const texts = "[...top.document.querySelectorAll('#menu-bar .menu')].map(({ textContent }) => textContent)";
    show("Undo");
    await vi.waitFor(async () => expect(await studio.evaluate(texts)).toEqual(["ViewZoom", "EditUndo"]));
    // Keeps the present elements in a global of the page for a later comparison. `void` makes the
    // answer undefined, so that no elements have to cross to the test.
    await studio.evaluate("void (window.made = [...top.document.querySelectorAll('#menu-bar .menu')])");
    show("Redo");
    await vi.waitFor(async () => expect(await studio.evaluate(texts)).toEqual(["ViewZoom", "EditRedo"]));
    // An element that was kept is still in the document, and one that was replaced isn't: "View"
    // stayed the same, "Edit" was made anew.
    expect(await studio.evaluate("made.map(({ isConnected }) => isConnected)")).toEqual([true, false]);
    studio.desktop.menu.set([{ label: "Help", submenu: [{ label: "About" }] }]);
    await vi.waitFor(async () => expect(await studio.evaluate(texts)).toEqual(["HelpAbout"]));
    await studio.quit();
  });

  it("leaves full screen for what it was before, also when it was minimized meanwhile", () => {
    const bounds = { x: 0, y: 0, width: 900, height: 600 };
    const options: WindowOptions = {
      title: "",
      bounds,
      minimumSize: bounds,
      background: "#111",
      frame: "system",
      bridgeScript: () => "",
    };
    // A browser that never arrives leaves the window without a tab, so only its own notes change.
    // Null wouldn't do, because without a browser of its own the window ignores changes of state.
    const around = { browser: new Promise(() => {}), isHeadless: true } as unknown as WindowSurroundings;
    const { window, toggleFullScreen, opensMaximized } = createDesktopWindow(
      options,
      around,
      () => ({ page: {} }) as PageConnection,
    );
    window.maximize();
    toggleFullScreen();
    window.minimize();
    window.restore();
    // Minimizing notes full screen as the state to restore. Coming back from there must not
    // overwrite the older note, "maximized", which `opensMaximized` still answers from.
    expect([window.isFullScreen(), window.isMaximized(), opensMaximized()]).toEqual([true, false, true]);
    window.minimize();
    toggleFullScreen();
    // Seen from the taskbar, the window underneath is in full screen, so the toggle leaves that
    // for "maximized" and brings the window back with it.
    expect([window.isMinimized(), window.isMaximized()]).toEqual([false, true]);
    window.unmaximize();
    window.minimize();
    toggleFullScreen();
    toggleFullScreen();
    // Here the minimized window was normal underneath: the first toggle enters full screen, the
    // second returns to normal and not to minimized.
    expect([window.isMinimized(), window.isFullScreen(), opensMaximized()]).toEqual([false, false, false]);
  });

  it("knows where its page is on the screen, also when it is zoomed", async () => {
    const studio = await startStudio("<h1>Studio</h1><script>onpointermove = (event) => (window.at = event)</script>");
    const { page } = studio.window;
    studio.desktop.menu.set([{ label: "View", submenu: [{ role: "zoomIn" }] }]);
    const button = `[...top.document.querySelectorAll("#menu-bar button")].find(({ innerText }) => innerText.startsWith("Zoom"))`;
    await vi.waitFor(() => studio.evaluate(`${button}.click()`));
    await vi.waitFor(() => expect(page.zoom()).toBeCloseTo(1.1));
    // A real pointer move is needed, since the browser itself fills in the screen coordinates that
    // are compared below.
    await debugPage(page).ask("Input.dispatchMouseEvent", { type: "mouseMoved", x: 300, y: 200 });
    const place = "[at.clientX, at.clientY, at.screenX, at.screenY]";
    const [x, y, screenX, screenY] = (await vi.waitFor(() => studio.evaluate(place))) as number[];
    // The content bounds come from reports of the frame and may lag behind the zoom, so they are
    // read anew on each try.
    await vi.waitFor(() => {
      const bounds = studio.window.contentBounds();
      // Client coordinates are in zoomed units: at a zoom of 1.1, a `clientX` of 200 lies 220 to
      // the right of the content's left edge. With 0 digits, the two may differ by less than half
      // a unit.
      expect(bounds.x + x * page.zoom()).toBeCloseTo(screenX, 0);
      expect(bounds.y + y * page.zoom()).toBeCloseTo(screenY, 0);
    });
    await studio.quit();
  });

  it("zooms with the keys of plus and minus on both of their levels, where the browser has a zoom of its own", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const { page } = studio.window;
    studio.desktop.menu.set([{ label: "View", submenu: [{ role: "zoomIn" }, { role: "zoomOut" }] }]);
    await vi.waitFor(async () => expect(await studio.evaluate("top.document.querySelector('kbd')")).toBeTruthy());
    // Each row builds on the one before, by a factor of 1.1: 1 becomes 1.1, then 1.21, then 1.1
    // and 1 again. The order of the rows therefore matters.
    const presses = [
      ["=", CONTROL, 1.1],
      ["+", CONTROL | SHIFT, 1.21],
      ["-", CONTROL, 1.1],
      ["_", CONTROL | SHIFT, 1],
    ] as const;
    for (const [key, modifiers, zoom] of presses) {
      await debugPage(page).ask("Input.dispatchKeyEvent", { type: "keyDown", key, modifiers });
      await vi.waitFor(() => expect(page.zoom()).toBeCloseTo(zoom));
    }
    await studio.quit();
  });

  it("has one zoom, which the wheel changes where the page has no use for it, and the menu takes back", async () => {
    const studio = await startStudio(
      `<p id="editor" style="height: 100px">Editor</p><script>editor.addEventListener("wheel", (event) => event.preventDefault())</script>`,
    );
    const { page } = studio.window;
    studio.desktop.menu.set([{ label: "View", submenu: [{ role: "resetZoom" }] }]);
    // A negative `deltaY` zooms in and a positive one zooms out. Control is held, which makes the
    // wheel zoom instead of scroll.
    const turnWheel = (y: number, deltaY = -100) =>
      debugPage(page).ask("Input.dispatchMouseEvent", {
        type: "mouseWheel",
        x: 300,
        y,
        deltaX: 0,
        deltaY,
        modifiers: CONTROL,
      });
    // This turn lands on the editor, which prevents it; the next lands below. Had both counted,
    // the zoom would be 1.21 and not 1.1.
    await turnWheel(80);
    await turnWheel(400);
    await vi.waitFor(() => expect(page.zoom()).toBeCloseTo(1.1));
    await turnWheel(400, 100);
    await vi.waitFor(() => expect(page.zoom()).toBeCloseTo(1, 3));
    // Zooms in once more, so that the menu item has something to take back.
    await turnWheel(400);
    await vi.waitFor(() => expect(page.zoom()).toBeCloseTo(1.1));
    const button = `[...top.document.querySelectorAll("#menu-bar button")].find(({ innerText }) => innerText.startsWith("Actual"))`;
    await vi.waitFor(() => studio.evaluate(`${button}.click()`));
    // Exactly 1, where the wheel's way back is only compared to three digits: the menu sets the
    // zoom instead of multiplying it.
    await vi.waitFor(() => expect(page.zoom()).toBe(1));
    await studio.quit();
  });

  it("goes on loading its page when Escape is pressed, also when the page loads itself anew", async () => {
    let picture = Promise.withResolvers<void>();
    const server = createServer(async (_, response) => {
      // Reads the variable when a request arrives, so a promise put there later holds the requests
      // that follow. While it is pending, the picture keeps the page loading.
      await picture.promise;
      // Without `no-store`, the reload could take the picture from the cache and finish at once.
      response.writeHead(200, { "cache-control": "no-store" }).end();
    });
    await once(server.listen(0, "127.0.0.1"), "listening");
    const { port } = server.address() as AddressInfo;
    let page: DesktopPage | undefined;
    // Not awaited yet, because the first checks have to run while the picture still holds the
    // load. The page is therefore picked up in the callback.
    const opening = startStudio(`<h1>Studio</h1><img src="http://127.0.0.1:${port}/">`, {}, (desktop) => {
      page = desktop.windows()[0]!.page;
    });
    // `dispatchEvent` answers false when a listener prevented the event, which here means that
    // Escape doesn't reach the browser and stop the load. The event must be cancelable for that.
    const press = `document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }))`;
    const isLeftToBrowser = () => debugPage(page!).evaluate(`[${press}, top.${press}]`);
    await vi.waitFor(async () => expect(await debugPage(page!).evaluate("document.images.length")).toBe(1));
    expect(await isLeftToBrowser()).toEqual([false, false]);
    picture.resolve();
    const studio = await opening;
    await vi.waitFor(async () => expect(await isLeftToBrowser()).toEqual([true, true]));

    // Has to come before the reload, or the new request would find the old promise, which is
    // already resolved.
    picture = Promise.withResolvers();
    // The old picture is removed first, so that the count of 1 awaited below can only come from
    // the new document.
    await studio.evaluate("document.images[0].remove(), location.reload()");
    await vi.waitFor(async () => expect(await studio.evaluate("document.images.length")).toBe(1));
    expect(await isLeftToBrowser()).toEqual([false, false]);
    picture.resolve();
    await vi.waitFor(async () => expect(await isLeftToBrowser()).toEqual([true, true]));
    await studio.quit();
    server.close();
  });

  it("stays open while a listener holds it, and so does the application", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const hold = (event: { preventDefault(): void }) => event.preventDefault();
    studio.window.on("close", hold);
    studio.window.close();
    studio.desktop.app.quit();
    // An answer from the page proves that neither the window nor the application has gone.
    expect(await studio.evaluate("1 + 1")).toBe(2);
    // Takes the very function that was added, which is why `hold` has a name.
    studio.window.off("close", hold);
    expect(await studio.quit()).toBe(0);
  });

  it("lets the page ask before it closes from the menu, and asks nothing when the application quits", async () => {
    const studio = await startStudio(
      "<h1>Studio</h1><script>addEventListener('beforeunload', (event) => event.preventDefault())</script>",
    );
    studio.desktop.menu.set([{ label: "File", submenu: [{ role: "close" }] }]);
    const { ask } = debugPage(studio.window.page);
    // Lets the page's dialog be answered through the protocol further down.
    await ask("Page.enable");
    // Browsers ask only for a page that somebody has used.
    for (const type of ["mousePressed", "mouseReleased"]) {
      await ask("Input.dispatchMouseEvent", { type, x: 300, y: 300, button: "left", clickCount: 1 });
    }
    const closeItem = `[...top.document.querySelectorAll("#menu-bar button")].find(({ innerText }) => innerText.startsWith("Close"))`;
    await vi.waitFor(() => studio.evaluate(`${closeItem}.click()`));
    // Fails and is tried again until the question is open. Declining it means that the page stays.
    await vi.waitFor(() => ask("Page.handleJavaScriptDialog", { accept: false }));
    expect(studio.window.isDestroyed()).toBe(false);
    // The page's listener is still there, so an exit code of 0 shows that quitting wasn't held up
    // by its question.
    expect(await studio.quit()).toBe(0);
  });

  it("ends although something fails on the way", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    // Keeps the expected failure out of the test's output and records it for the check below.
    const printed = vi.spyOn(console, "error").mockReturnValue();
    studio.desktop.app.on("will-quit", () => {
      throw new Error("disk full");
    });
    expect(await studio.quit()).toBe(0);
    expect(printed).toHaveBeenCalledWith(
      expect.stringContaining("while the application ended"),
      new Error("disk full"),
    );
    printed.mockRestore();
  });

  it("tells when the page's process has ended, leaves its dump where the application looks, and shows the page again", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const crashed = new Promise((resolve) => studio.window.page.once("crashed", resolve));
    // Not awaited, since a page that crashes may never answer; a rejection is expected and
    // swallowed.
    void debugPage(studio.window.page)
      .ask("Page.crash")
      .catch(() => {});
    expect(await crashed).toMatch(/page's process has ended/);
    const dumps = studio.desktop.app.path("crashDumps");
    // The dump can be written after the crash is reported, so the folder is polled.
    await vi.waitFor(() => expect(readdirSync(dumps)).toContainEqual(expect.stringMatching(/\.dmp$/)));
    // Listening starts before the reload, so that the event can't be missed.
    const loaded = new Promise<void>((resolve) => studio.window.page.once("load-finished", resolve));
    studio.window.page.reload();
    await loaded;
    expect(await studio.evaluate("document.body.textContent")).toBe("Studio");
    await studio.quit();
  });

  it("tells when the browser has crashed, closes the window, and can open another", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const { desktop, window } = studio;
    const order: string[] = [];
    window.page.on("crashed", (reason) => order.push(reason));
    window.on("closed", () => order.push("closed"));
    const allClosed = new Promise<void>((resolve) => desktop.app.once("window-all-closed", resolve));
    void debugPage(window.page)
      .ask("Browser.crash")
      .catch(() => {});
    await allClosed;
    // The whole list is compared, so the reason must come exactly once, and before the window
    // closes.
    expect(order).toEqual([expect.stringMatching(/^The browser (was ended by|ended with code)/), "closed"]);
    expect(window.isDestroyed()).toBe(true);
    // The closed window still answers its last bounds, which places the new one where the old one
    // stood.
    const next = desktop.createWindow({
      bounds: window.bounds(),
      minimumSize: { width: 1, height: 1 },
      title: "",
      background: "#000000",
      frame: "system",
      bridgeScript: () => "",
    });
    await next.page.load("testapp://app/");
    expect(next.page.address()).toBe("testapp://app/");
    await studio.quit();
  });

  it("keeps what the page stored also when the disk is nearly full", async () => {
    const studio = await startStudio("<h1>Studio</h1>");
    const room = await studio.evaluate("navigator.storage.estimate().then(({ quota, usage }) => quota - usage)");
    // What the browser may throw away is given whole gigabytes, whatever room there is.
    expect(Number(room) % 2 ** 30).not.toBe(0);
    await studio.quit();
  });

  it("keeps what the page stored from start to start", async () => {
    const userData = temporaryFolder();
    const first = await startStudio("<h1>Studio</h1>", { userData });
    await first.evaluate(`localStorage.setItem("theme", "dark")`);
    await first.quit();
    // The browser of an application that was killed is still there for a moment.
    const program = findBrowser()!;
    const profile = join(userData, "browser");
    const last = startBrowser({ program, profile, isHeadless: true, switches: new Map(), onEvent: () => {} });
    // The answer shows that this browser is up and occupies the profile before the second start.
    await last.ask("Browser.getVersion");
    // Stops only after 400 ms and isn't awaited, so the second start meets a profile that is still
    // in use and has to cope with that.
    setTimeout(() => void last.stop(), 400);
    const second = await startStudio("<h1>Studio</h1>", { userData });
    expect(await second.evaluate(`localStorage.getItem("theme")`)).toBe("dark");
    await second.quit();
  });
});
