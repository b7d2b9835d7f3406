import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { removeTemporaryFolders, startStudio, type TestStudio } from "../testing/startStudio.ts";

afterAll(removeTemporaryFolders);

/**
 * An element's id is also a global name in the page, so the scripts can write `outside.click()`.
 */
const HTML = `<a id="outside" href="https://example.org/a">a</a> <a id="blank" target="_blank" href="https://example.org/b">b</a>
  <a id="inside" href="/clips?x=1">inside</a>`;

describe("what a page wants of its browser", () => {
  let studio: TestStudio;
  const wanted: string[] = [];
  beforeAll(async () => {
    studio = await startStudio(HTML);
    const { page } = studio.window;
    page.on("new-window", (url) => wanted.push(`window ${url}`));
    page.on("navigate", (event, url) => {
      wanted.push(`go ${url}`);
      if (!url.startsWith("testapp://app")) event.preventDefault();
    });
  });
  afterAll(() => studio.quit());

  it("gets no new window and no other address, and the application hears of both", async () => {
    // All entries run in order, but only the first is returned: the null that `window.open` gives.
    const script = `[window.open("https://example.org/c", "_blank"), outside.click(), blank.click(),
      outside.dispatchEvent(new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true })), location.href][0]`;
    expect(await studio.evaluate(script)).toBeNull();
    // The link `outside` appears twice: a plain click wants to go there, and one with Ctrl wants a
    // window.
    const expected = [
      "window https://example.org/c",
      "go https://example.org/a",
      "window https://example.org/b",
      "window https://example.org/a",
    ];
    await vi.waitFor(() => expect(wanted.toSorted()).toEqual(expected.toSorted()));
    expect(await studio.evaluate("location.href")).toBe("http://app.testapp.localhost/");
  });

  it("goes to an address of its own, also in the other page scheme", async () => {
    const { page } = studio.window;
    const loaded = () => new Promise<void>((resolve) => page.once("load-finished", resolve));
    // Listening starts before the click, or the end of a quick load could be missed.
    const first = loaded();
    await studio.evaluate("inside.click()");
    await first;
    expect(page.address()).toBe("testapp://app/clips?x=1");
    await page.load("otherapp://app/");
    expect([page.address(), await studio.evaluate("location.origin")]).toEqual([
      "otherapp://app/",
      "http://app.otherapp.localhost",
    ]);
    const again = loaded();
    page.reload();
    await again;
    expect(page.address()).toBe("otherapp://app/");
    // A load must also come to an end for an address outside the page schemes. The one after it
    // brings back the page that the next test asks from.
    await page.load("data:text/html,<h1>No page files</h1>");
    await page.load("otherapp://app/");
  });

  it("gets the permissions that the application decides on", async () => {
    const { profile } = studio.desktop;
    const asked: string[] = [];
    profile.onPermissionRequest(({ permission, from, page }) => {
      asked.push(`${permission} ${from} ${page === studio.window.page}`);
      return permission === "midi";
    });
    // A refusal becomes the error's name, so that either outcome is a plain string to compare.
    const outcome = (call: string) => studio.evaluate(`${call}.then(() => "granted", (error) => error.name)`);
    // Granted, but a machine without sound has no MIDI either.
    expect(await outcome("navigator.requestMIDIAccess()")).toMatch(/^(granted|InvalidStateError)$/);
    // With `sysex` the permission is called `midiSysex`, which the handler above doesn't grant.
    expect(await outcome("navigator.requestMIDIAccess({ sysex: true })")).toBe("NotAllowedError");
    expect(await outcome("navigator.clipboard.writeText('x')")).toBe("NotAllowedError");
    expect(asked).toEqual(
      ["midi", "midiSysex", "clipboard-sanitized-write"].map((name) => `${name} otherapp://app/ true`),
    );
    // A check names the origin, without the slash at the end that the requests above have.
    profile.onPermissionCheck(({ permission, from }) => permission === "midi" && from === "otherapp://app");
    expect(await studio.evaluate(`navigator.permissions.query({ name: "midi" }).then(({ state }) => state)`)).toBe(
      "granted",
    );
    expect(
      await studio.evaluate(`navigator.permissions.query({ name: "geolocation" }).then(({ state }) => state)`),
    ).toBe("denied");
  });

  it("has its console heard", async () => {
    const heard: unknown[] = [];
    studio.window.page.on("console", ({ level, text }) => heard.push([level, text]));
    // Thrown from a timer, the error is caught by nobody and doesn't fail the evaluation itself.
    await studio.evaluate(
      `console.warn("low", 5); console.debug("detail"); setTimeout(() => { throw new Error("lost") })`,
    );
    await vi.waitFor(() => expect(heard).toContainEqual(["error", expect.stringContaining("lost")]));
    // The words of one call arrive joined by spaces, so `"low", 5` is heard as `low 5`. Other
    // lines may be among them.
    expect(heard).toEqual(
      expect.arrayContaining([
        ["warning", "low 5"],
        ["verbose", "detail"],
      ]),
    );
  });
});

describe("redirects and headers", () => {
  it("asks before the page is sent elsewhere, and lets every answer be given other headers", async () => {
    const studio = await startStudio("<h1>Studio</h1>", {}, ({ schemes, profile }) => {
      profile.onResponseHeaders((headers) => ({ ...headers, "x-content-type-options": "nosniff" }));
      schemes.handle("testapp", async ({ url }) => {
        const { pathname } = new URL(url);
        // Only this path redirects; `/data` answers with plain text, and every other path with the
        // page.
        if (pathname === "/away") return Response.redirect("https://example.org/", 302);
        return new Response(pathname === "/data" ? "notes" : "<!doctype html><head></head><h1>Studio</h1>", {
          headers: { "Content-Type": pathname === "/data" ? "text/plain" : "text/html" },
        });
      });
    });
    // Preventing the redirect keeps the page where it is, so that the `fetch` below still runs in
    // it.
    const redirect = vi.fn((event: { preventDefault(): void }) => event.preventDefault());
    studio.window.page.on("redirect", redirect);
    // The address is in the page's own scheme and no listener prevents it, so it is loaded, and
    // the redirect comes from the handler's answer.
    await studio.evaluate(`location.href = "/away"`);
    await vi.waitFor(() => expect(redirect).toHaveBeenCalledWith(expect.anything(), "https://example.org/", true));
    // The handler sets only the content type, so this header can come only from
    // `onResponseHeaders`.
    const script = `fetch("/data").then(async (answer) => [answer.headers.get("x-content-type-options"), await answer.text()])`;
    expect(await studio.evaluate(script)).toEqual(["nosniff", "notes"]);
    await studio.quit();
  });
});
